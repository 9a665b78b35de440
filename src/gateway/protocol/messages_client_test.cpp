#include "gateway/protocol/messages_client.hpp"

#include <gtest/gtest.h>

namespace ravo::protocol {
namespace {

TEST(MessagesClient, IsKnownByItsUserAgent) {
    using enum MessagesClient;
    const struct {
        const char* user_agent;
        std::optional<MessagesClient> kind;
    } cases[] = {
        {"claude-cli/2.0.1 (external, cli)", ClaudeCode},
        {"ClaudeCode/1", ClaudeCode},
        {"claude-desktop claude-code/1", ClaudeCode},
        {"claude_cli/1", Other},
        {"Claude-Desktop/0.9", ClaudeDesktop},
        {"Anthropic/JS 0.60", Other},
        {"Roo-Cline/3", Other},
        {"continue", Other},
        {"curl/8.0", std::nullopt},
        {" \t", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& c : cases)
        EXPECT_EQ(detect_messages_client(c.user_agent), c.kind) << c.user_agent;
}

}  // namespace
}  // namespace ravo::protocol
