// Whole answers of Chat Completions upstreams, for clients that speak Anthropic Messages.
// The streamed ones are in messages_stream.hpp.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/messages_request.hpp"

namespace ravo::protocol {

// `model` is the name that the client knows. Fails when the upstream sent no JSON, or an error
// under a status of success.
core::Result<std::string> chat_json_to_messages_body(std::string_view answer,
                                                     std::string_view model,
                                                     MessagesTools tools = {});

// Messages count apart what came from a cache.
json::object messages_usage(const core::TokenUsage& usage);

// The error document for an upstream's error.
std::string messages_error_body(std::string_view body);

// "end_turn", "max_tokens" or "tool_use". Clients run the tools of a message only for "tool_use",
// while some upstreams finish their calls with "stop" or with nothing.
std::string_view messages_stop_reason(std::string_view finish_reason, bool calls_tool);

}  // namespace ravo::protocol
