// Recognises the program that sends a Messages request. The log names this program, and some
// providers are only asked for Messages when the program is a known one.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::protocol {

enum class MessagesClient { ClaudeCode, ClaudeDesktop, Other };

// Returns "claude-code", "claude-desktop" or "anthropic-client".
std::string_view name_of(MessagesClient client);

// Returns nothing when `user_agent` names no program that speaks Messages.
std::optional<MessagesClient> detect_messages_client(std::string_view user_agent);

}  // namespace ravo::protocol
