// Which kind of program sends a Messages request. It decides, among other things, whether the
// request may go to a provider's own Messages endpoint, and stands in the log.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::protocol {

enum class MessagesClient { ClaudeCode, ClaudeDesktop, Other };

// "claude-code", "claude-desktop" or "anthropic-client".
std::string_view name_of(MessagesClient client);

// From the value of `user-agent`; nothing when it names no client of the Anthropic kind.
std::optional<MessagesClient> detect_messages_client(std::string_view user_agent);

}  // namespace ravo::protocol
