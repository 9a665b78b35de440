#include "gateway/protocol/messages_client.hpp"

#include "core/text.hpp"

namespace ravo::protocol {

std::string_view name_of(MessagesClient client) {
    switch (client) {
        case MessagesClient::ClaudeCode:
            return "claude-code";
        case MessagesClient::ClaudeDesktop:
            return "claude-desktop";
        case MessagesClient::Other:
            break;
    }
    return "anthropic-client";
}

std::optional<MessagesClient> detect_messages_client(std::string_view user_agent) {
    const std::string name = core::ascii_lower(user_agent);
    // Some versions of the same client write their name with hyphens, others without.
    const std::string compact = core::replace_all(name, "-", "");
    if (core::contains_any(compact, {"claudecli", "claudecode"})) return MessagesClient::ClaudeCode;
    if (core::contains(compact, "claudedesktop")) return MessagesClient::ClaudeDesktop;
    if (core::contains_any(name, {"claude", "anthropic", "cline", "windsurf", "continue"}))
        return MessagesClient::Other;
    return std::nullopt;
}

}  // namespace ravo::protocol
