#include "gateway/protocol/anthropic_client.hpp"

#include "core/text.hpp"

namespace ravo::protocol {

std::string_view client_name(AnthropicClientKind kind) {
    switch (kind) {
        case AnthropicClientKind::ClaudeCode:
            return "claude-code";
        case AnthropicClientKind::ClaudeDesktop:
            return "claude-desktop";
        case AnthropicClientKind::Other:
            break;
    }
    return "anthropic-client";
}

std::optional<AnthropicClientKind> detect_anthropic_client(std::string_view user_agent) {
    const std::string name = core::ascii_lower(user_agent);
    // Versions of the same client differ in where they put hyphens.
    const std::string compact = core::replace_all(name, "-", "");
    if (core::contains_any(compact, {"claudecli", "claudecode"}))
        return AnthropicClientKind::ClaudeCode;
    if (core::contains(compact, "claudedesktop")) return AnthropicClientKind::ClaudeDesktop;
    if (core::contains_any(name, {"claude", "anthropic", "cline", "windsurf", "continue"}))
        return AnthropicClientKind::Other;
    return std::nullopt;
}

}  // namespace ravo::protocol
