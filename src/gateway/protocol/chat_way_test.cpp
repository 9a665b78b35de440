#include "gateway/protocol/chat_way.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using Thoughts = ChatWay::Thoughts;

constexpr const char* kNewLimit =
    "Unsupported parameter: 'max_tokens' is not supported with this model. "
    "Use 'max_completion_tokens' instead.";

TEST(ChatWay, ARefusalNamesWhatToWriteOtherwise) {
    const ChatWay usual, kept{Thoughts::WithCalls}, demanded{Thoughts::Demanded};
    const ChatWay messages{Thoughts::WithCalls, false, true};
    const struct {
        const char* name;
        ChatWay refused;
        const char* refusal;
        std::vector<ChatWay> ways;
    } cases[] = {
        {"a new name for the limit", usual, kNewLimit, {{Thoughts::Elsewhere, true}}},
        {"that it has already", {Thoughts::Elsewhere, true}, kNewLimit, {}},
        {"thoughts", usual, "reasoning_content is missing in message 2", {demanded}},
        {"other thoughts", kept, "reasoning_content: what?", {demanded, usual}},
        {"the same word of another upstream", usual, "thinking costs extra", {}},
        {"no signature",
         messages,
         "Invalid `signature` in `thinking` block",
         {{Thoughts::Elsewhere, false, true}, {Thoughts::Demanded, false, true}}},
        {"something else", usual, "max_tokens is too large", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(ways_after(c.refused, c.refusal), c.ways) << c.name;
}

TEST(ChatWay, OnlyWhatDiffersIsWrittenAnew) {
    const struct {
        ChatWay way;
        const char *body, *written;
    } cases[] = {
        {{}, R"({"max_tokens":9, "b":1})", R"({"max_tokens":9, "b":1})"},
        {{Thoughts::Elsewhere, true},
         R"({"max_tokens":9,"b":1})",
         R"({"b":1,"max_completion_tokens":9})"},
        {{Thoughts::Elsewhere, true},
         R"({"max_tokens":9,"max_completion_tokens":7})",
         R"({"max_completion_tokens":7})"},
        {{Thoughts::Demanded},
         R"({"messages":[{"content":"a"},{"tool_calls":[]},{"reasoning_content":"r","tool_calls":[]}]})",
         R"({"messages":[{"content":"a"},{"reasoning_content":" ","tool_calls":[]},)"
         R"({"reasoning_content":"r","tool_calls":[]}]})"},
    };
    for (const auto& c : cases) {
        const RequestBody body{std::string(c.body)};
        RequestEdit edit(body);
        write_chat_way(edit, c.way);
        EXPECT_EQ(edit.text(), c.written);
    }
}

}  // namespace
}  // namespace ravo::protocol
