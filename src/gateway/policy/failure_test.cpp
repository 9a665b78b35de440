#include "gateway/policy/failure.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using namespace std::chrono;

constexpr auto kUnavailable = RetryReason::Unavailable;
constexpr auto kQuota = RetryReason::Quota;

TEST(Failure, IsClassifiedByStatusAndText) {
    const core::FakeClock clock;
    const struct {
        FailedAnswer answer;
        FailureClass expected;
    } cases[] = {
        {{.status = 302}, Switch{NoticeKind::UpstreamDown}},
        {{.status = 400}, Terminal{NoticeKind::BadRequest}},
        {{.status = 413}, Switch{NoticeKind::ContextTooLong}},
        {{.status = 413, .free_route = true}, Switch{}},
        {{.status = 418}, Terminal{NoticeKind::BadRequest}},
        {{.status = 600}, Terminal{NoticeKind::BadRequest}},
        {{.status = 401}, Switch{NoticeKind::Auth}},
        {{.status = 403}, Switch{NoticeKind::Auth}},
        {{.status = 401, .free_route = true}, Switch{}},
        {{.status = 402}, Switch{NoticeKind::Credit}},
        {{.status = 402, .free_route = true}, Switch{}},
        {{.status = 400, .body = "Your credit balance is too low"}, Switch{NoticeKind::Credit}},
        {{.status = 429, .body = "您的账户已欠费"}, Switch{NoticeKind::Credit}},
        {{.status = 422, .body = "余额不足 is no number"}, Terminal{NoticeKind::BadRequest}},
        {{.status = 404}, Switch{NoticeKind::BadRequest}},
        {{.status = 503, .retry_after = "7"}, Retryable{7s, kUnavailable}},
        {{.status = 408}, Retryable{2s, kUnavailable}},
        {{.status = 501, .retry_after = "7"}, Retryable{2s, kUnavailable}},
        {{.status = 508}, Switch{}},
        {{.status = 429}, Retryable{5s, kQuota}},
        {{.status = 429, .body = "This model's MAXIMUM context length is 8192 tokens"},
         Terminal{NoticeKind::ContextTooLong}},
        {{.status = 429, .body = "Too many tokens, please wait"}, Retryable{5s, kQuota}},
        {{.status = 500, .body = "Too many tokens"}, Terminal{NoticeKind::ContextTooLong}},
        {{.status = 400, .body = "prompt is too long: 210000 tokens > 200000 maximum"},
         Terminal{NoticeKind::ContextTooLong}},
        {{.status = 400, .body = "max_tokens is too large"}, Terminal{NoticeKind::BadRequest}},
        {{.status = 400, .body = "max_tokens exceeds the context window"},
         Terminal{NoticeKind::ContextTooLong}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(describe(classify_http(c.answer, clock)), describe(c.expected))
            << c.answer.status << c.answer.body;
}

TEST(Failure, AConversationIsTooLongInTheWordsOfManyVendors) {
    const core::FakeClock clock;
    for (const char* words :
         {"Invalid request: Your request exceeded model token limit: 262144 (requested: 263456)",
          "The input token count (1196265) exceeds the maximum number of tokens allowed (1048575).",
          "This model's maximum prompt length is 131072 but the request contains 537812 tokens.",
          "Please reduce the length of the messages or completion.",
          "the request exceeds the available context size, try increasing it",
          "prompt token count of 140000 exceeds the limit of 128000",
          "Input is too long for requested model.", R"({"type":"request_too_large"})",
          "Prompt 超长", "Range of input length should be [1, 129024]"}) {
        EXPECT_EQ(classify_http({.status = 400, .body = words}, clock),
                  FailureClass(Terminal{NoticeKind::ContextTooLong}))
            << words;
        EXPECT_EQ(classify_http({.status = 429, .body = words}, clock),
                  FailureClass(Retryable{5s, kQuota}))
            << words;
    }
}

TEST(Failure, WhatOnlyThisVendorRefusesIsAskedElsewhere) {
    const core::FakeClock clock;
    const struct {
        int status;
        const char* words;
        NoticeKind reason;
    } cases[] = {
        {400, "API key not valid. Please pass a valid API key.", NoticeKind::Auth},
        {400, "Incorrect API key provided: sk***34.", NoticeKind::Auth},
        {200, R"({"error":{"code":"invalid_api_key"}})", NoticeKind::Auth},
        {500, "Invalid API key", NoticeKind::Auth},
        {400, R"({"error":{"code":"model_not_found"}})", NoticeKind::BadRequest},
        {400, "Model Not Exist", NoticeKind::BadRequest},
        {400, "模型不存在，请检查模型代码。", NoticeKind::BadRequest},
        {400, "gpt-9 is not a valid model ID", NoticeKind::BadRequest},
        {400, "The model `gpt-9` does not exist.", NoticeKind::BadRequest},
        {400, "User location is not supported for the API use.", NoticeKind::BadRequest},
        {400, "Your organization must be verified to use it.", NoticeKind::BadRequest},
        {451, "", NoticeKind::BadRequest},
        {403, R"({"error":{"code":"unsupported_country_region_territory"}})",
         NoticeKind::BadRequest},
        {403, "x/y requires moderation. Your input was flagged", NoticeKind::BadRequest},
        {413, "Request too large for model `x` on tokens per minute (TPM): Limit 6000",
         NoticeKind::ContextTooLong},
        {429, "Request too large for gpt-9 on tokens per min (TPM): Limit 30000, Requested 50000",
         NoticeKind::ContextTooLong},
    };
    for (const auto& c : cases)
        EXPECT_EQ(describe(classify_http({.status = c.status, .body = c.words}, clock)),
                  describe(Switch{c.reason}))
            << c.words;
}

TEST(Failure, DescribesItself) {
    const struct {
        FailureClass failure;
        const char* text;
    } cases[] = {
        {Switch{}, "Switch"},
        {Switch{NoticeKind::Credit}, "Switch(Credit)"},
        {Terminal{NoticeKind::ContextTooLong}, "Terminal(ContextTooLong)"},
        {Retryable{2s, kQuota}, "Retryable { retry_after: 2s, reason: Quota }"},
        {Retryable{1500ms, kUnavailable}, "Retryable { retry_after: 1.5s, reason: Unavailable }"},
        {Retryable{200ms, kQuota}, "Retryable { retry_after: 200ms, reason: Quota }"},
        {Retryable{1250ns, kQuota}, "Retryable { retry_after: 1.25µs, reason: Quota }"},
        {Retryable{0ns, kQuota}, "Retryable { retry_after: 0ns, reason: Quota }"},
    };
    for (const auto& c : cases) EXPECT_EQ(describe(c.failure), c.text);
}

}  // namespace
}  // namespace ravo::policy
