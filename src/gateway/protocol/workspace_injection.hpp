// Writes the user's working rules into the requests of every agent.
//
// The rules text and the list of documents go into the system part of a request. A reminder of the
// documents, the nudge, goes into each message of the user.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "settings/workspace_rules.hpp"

namespace ravo::protocol {

// Returns the text for the system part, or nothing when the rules are off or empty.
std::optional<std::string> build_inject_text(const settings::WorkspaceRules& rules);

// Writes the rules into a request, before the request is converted for an upstream. Returns false
// when the rules are off or empty. A request that is no JSON object doesn't change.
bool inject_workspace_rules(json::value& request, const settings::WorkspaceRules& rules,
                            ClientProtocol protocol);

// Returns a markdown message in the form that chat robots accept.
json::value webhook_markdown_payload(std::string_view title, std::string_view text);

}  // namespace ravo::protocol
