#include "gateway/protocol/dialect.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using Thoughts = Dialect::Thoughts;

constexpr const char* kNewLimit =
    "Unsupported parameter: 'max_tokens' is not supported with this model. "
    "Use 'max_completion_tokens' instead.";

Dialect with_limit(std::uint64_t highest) {
    Dialect dialect;
    dialect.highest_limit = highest;
    return dialect;
}

Dialect without_limit(std::optional<std::uint64_t> highest = {}) {
    Dialect dialect;
    dialect.highest_limit = highest;
    dialect.without_limit = true;
    return dialect;
}

TEST(Dialect, ARefusalNamesWhatToWriteOtherwise) {
    const Dialect usual, kept{Thoughts::WithCalls}, demanded{Thoughts::Demanded};
    Dialect plain_roles, without, without_format;
    without_format.unknown = {"output_config", "response_format"};
    plain_roles.plain_roles = true;
    without.left_out = {"temperature", "top_p"};
    const Dialect messages{Thoughts::WithCalls, false, true};
    const struct {
        const char* name;
        Dialect refused;
        const char* refusal;
        std::vector<Dialect> dialects;
    } cases[] = {
        {"a new name for the limit", usual, kNewLimit, {{Thoughts::Elsewhere, true}}},
        {"the same from a relay",
         usual,
         "gpt-5-2025-08-07: use 'max_completion_tokens' instead",
         {{Thoughts::Elsewhere, true}}},
        {"that it has already", {Thoughts::Elsewhere, true}, kNewLimit, {}},
        {"thoughts", usual, "reasoning_content is missing in message 2", {demanded}},
        {"other thoughts", kept, "reasoning_content: what?", {demanded, usual}},
        {"the same word of another upstream", usual, "thinking costs extra", {}},
        {"no signature",
         messages,
         "Invalid `signature` in `thinking` block",
         {{Thoughts::Elsewhere, false, true}, {Thoughts::Demanded, false, true}}},
        {"the highest limit",
         usual,
         "max_tokens is too large: 32768. This model supports at most 16384 completion tokens",
         {with_limit(32768), with_limit(16384), without_limit()}},
        {"a limit that is refused again",
         with_limit(8192),
         R"({"code":400,"message":"the valid range of max_tokens is [1, 8192]"})",
         {without_limit(8192)}},
        {"no room for a limit",
         usual,
         "'max_tokens' or 'max_completion_tokens' is too large: 32000. This model's maximum "
         "context length is 32768 tokens and your request has 5000 input tokens",
         {without_limit()}},
        {"a form of the answer, which goes by another name before it is converted",
         usual,
         "output_config: Extra inputs are not permitted",
         {without_format}},
        {"a conversation that is too long",
         usual,
         "maximum context length is 8192 tokens: leave out some roles",
         {}},
        {"members that are too much",
         usual,
         "`temperature` and `top_p` cannot both be specified for this model",
         {without}},
        {"a role", usual, "messages[0].role: unknown variant `developer`", {plain_roles}},
        {"the place of a role", usual, "System message must be at the beginning.", {plain_roles}},
        {"something else", usual, "max_tokens is too large", {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dialects_after(c.refused, c.refusal), c.dialects) << c.name;
}

TEST(Dialect, RemembersWhatIsTrueOfTheUpstreamAlone) {
    const struct {
        const char* refusal;
        bool lasts;
    } cases[] = {
        {"Unsupported parameter: 'temperature' is not supported with this model.", true},
        {"UnsupportedParamsError: openai does not support parameters: ['temperature'], for "
         "model=o1",
         true},
        {"temperature: Extra inputs are not permitted", true},
        {"Unrecognized request argument supplied: temperature", true},
        {R"({"param":"temperature","message":"参数不支持"})", true},
        {"max_tokens must be <= 8000", true},
        {"system message must come first", true},
        {"temperature: 1.5 is not supported", false},
        {"Unsupported value: 'temperature' does not support 0.2 with this model.", false},
        {"temperature must be at most 1", false},
        {"temperature and top_p cannot both be specified", false},
        {"temperature is not supported when thinking is enabled", false},
        {"failed after temperature=0.9", false},
        {"max_tokens: the maximum context length is 8000 tokens", false},
    };
    const Dialect usual;
    for (const auto& c : cases) {
        const auto dialects = dialects_after(usual, c.refusal);
        ASSERT_FALSE(dialects.empty()) << c.refusal;
        EXPECT_EQ(lasting_part(dialects[0], usual) != usual, c.lasts) << c.refusal;
    }
}

TEST(Dialect, OnlyWhatDiffersIsWrittenAnew) {
    Dialect plain_roles, without;
    plain_roles.plain_roles = true;
    without.left_out = {"temperature", "top_p"};
    const struct {
        Dialect dialect;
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
        {with_limit(8), R"({"max_completion_tokens":9,"max_tokens":7})",
         R"({"max_completion_tokens":8,"max_tokens":7})"},
        {without_limit(), R"({"b":1,"max_tokens":7})", R"({"b":1})"},
        {without, R"({"b":1,"temperature":0,"top_p":1})", R"({"b":1})"},
        {plain_roles,
         R"({"messages":[{"content":"a","role":"system"},{"content":"b","role":"developer"},)"
         R"({"content":"c","role":"user"},{"content":"d","role":"system"},)"
         R"({"content":[{"type":"image_url"}],"role":"user"},{"content":"e","role":"assistant"},)"
         R"({"content":null,"role":"assistant","tool_calls":[1]},)"
         R"({"role":"assistant","tool_calls":[2]},{"content":"f","role":"tool"},)"
         R"({"content":"g","role":"tool"}]})",
         R"({"messages":[{"content":"a\n\nb","role":"system"},)"
         R"({"content":[{"text":"c\n\nd","type":"text"},{"type":"image_url"}],"role":"user"},)"
         R"({"content":"e","role":"assistant","tool_calls":[1]},)"
         R"({"role":"assistant","tool_calls":[2]},{"content":"f","role":"tool"},)"
         R"({"content":"g","role":"tool"}]})"},
    };
    for (const auto& c : cases) {
        const RequestBody body{std::string(c.body)};
        RequestEdit edit(body);
        apply_dialect(edit, c.dialect);
        EXPECT_EQ(edit.text(), c.written);
    }
}

}  // namespace
}  // namespace ravo::protocol
