#include "core/token_usage.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::core {
namespace {

TEST(TokenUsage, IsFoundInAnswersOfEveryProtocol) {
    const struct {
        const char* answer;
        std::optional<TokenUsage> usage;
    } cases[] = {
        {R"({"usage":{"prompt_tokens":3,"completion_tokens":2}})", TokenUsage{3, 2}},
        {R"({"usage":{"input_tokens":3,"output_tokens":2}})", TokenUsage{3, 2}},
        {R"({"usage":{"prompt_tokens":9,"prompt_tokens_details":{"cached_tokens":5}}})",
         TokenUsage{9, 0, false, 5}},
        {R"({"usage":{"input_tokens":9,"input_tokens_details":{"cached_tokens":5}}})",
         TokenUsage{9, 0, false, 5}},
        {R"({"usage":{"prompt_tokens":9,"prompt_cache_hit_tokens":5}})",
         TokenUsage{9, 0, false, 5}},
        {R"({"usage":{"prompt_tokens":9,"cached_tokens":50}})", TokenUsage{9, 0, false, 9}},
        // Messages leave the cache out of the input, but not when a relay calls them Chat.
        {R"({"usage":{"input_tokens":1,"cache_read_input_tokens":5,"cache_creation_input_tokens":3}})",
         TokenUsage{9, 0, false, 5}},
        {R"({"usage":{"prompt_tokens":9,"input_tokens":0,"cache_read_input_tokens":5}})",
         TokenUsage{9, 0, false, 5}},
        {R"({"response":{"usage":{"input_tokens":3}}})", TokenUsage{3, 0}},
        {R"({"usage":null,"message":{"usage":{"input_tokens":3}}})", TokenUsage{3, 0}},
        {R"({"usage":{"output_tokens":2,"ravo_estimated":true}})", TokenUsage{0, 2, true}},
        {R"({"usage":{"prompt_tokens":-1,"input_tokens":3,"output_tokens":2.5}})", std::nullopt},
        {R"({"usage":{"prompt_tokens":0,"completion_tokens":0}})", std::nullopt},
        {R"({"usage":null})", std::nullopt},
        {"[]", std::nullopt},
    };
    for (const auto& c : cases)
        EXPECT_EQ(extract_usage_from_json(parsed(c.answer)), c.usage) << c.answer;
}

}  // namespace
}  // namespace ravo::core
