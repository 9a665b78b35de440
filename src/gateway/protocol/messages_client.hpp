// Recognises the program that sends a Messages request. The log names it, and some providers are
// asked for Messages only when the client is a known one.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::protocol {

enum class MessagesClient { ClaudeCode, ClaudeDesktop, Other };

// "claude-code", "claude-desktop" or "anthropic-client".
std::string_view name_of(MessagesClient client);

// Empty when the value of `user-agent` names no client that speaks Messages.
std::optional<MessagesClient> detect_messages_client(std::string_view user_agent);

}  // namespace ravo::protocol
