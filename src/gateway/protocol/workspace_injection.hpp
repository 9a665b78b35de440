// Writes the user's working rules into the requests of every agent.
//
// The rules text and the list of documents go into the system part of a request; a reminder of the
// documents, the nudge, goes into each message of the user.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "settings/workspace_rules.hpp"

namespace ravo::protocol {

// What goes into the system part; empty when the rules are off or say nothing.
std::optional<std::string> build_inject_text(const settings::WorkspaceRules& rules);

// Writes the rules into a request, as its client sent it. Tells whether they say anything; when
// they don't, and when the request is no JSON object, it stays as it is.
bool inject_workspace_rules(json::value& request, const settings::WorkspaceRules& rules,
                            ClientProtocol protocol);

// A markdown message as chat robots take it.
json::value webhook_markdown_payload(std::string_view title, std::string_view text);

}  // namespace ravo::protocol
