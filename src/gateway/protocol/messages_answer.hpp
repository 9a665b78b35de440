// Converts whole answers of Chat Completions upstreams for clients that speak Anthropic Messages.
// messages_stream.hpp converts streamed answers.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/messages_request.hpp"

namespace ravo::protocol {

// `model` is the model's name for the client. Fails when the upstream sent no JSON, or an error
// with a status of success.
core::Result<std::string> chat_json_to_messages_body(std::string_view answer,
                                                     std::string_view model,
                                                     MessagesTools tools = {});

// Returns the usage in the form of Messages, which count the tokens from a cache separately.
json::object messages_usage(const core::TokenUsage& usage);

// Returns the error document of Messages for an upstream's error.
std::string messages_error_body(std::string_view body);

// Returns "end_turn", "max_tokens" or "tool_use". Clients only run the tools of a message that ends
// with "tool_use", but some upstreams end their calls with "stop" or without a reason.
std::string_view messages_stop_reason(std::string_view finish_reason, bool calls_tool);

}  // namespace ravo::protocol
