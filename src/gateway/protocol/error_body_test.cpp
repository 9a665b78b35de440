#include "gateway/protocol/error_body.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "net/testing.hpp"

namespace ravo::protocol {
namespace {

TEST(ErrorBody, SpeaksTheLanguageOfTheClient) {
    const auto openai = json_error(401, "网关 \"Key\"");
    EXPECT_EQ(openai.status, 401);
    EXPECT_EQ(openai.headers.get("content-type"), "application/json");
    EXPECT_EQ(net::body_text(openai),
              R"({"error":{"code":401,"message":"网关 \"Key\"","type":"ravo_gateway_error"}})");

    const auto messages = messages_error(400, "");
    EXPECT_EQ(messages.status, 400);
    EXPECT_EQ(net::body_text(messages),
              R"({"error":{"message":"","type":"api_error"},"type":"error"})");
}

TEST(ErrorBody, NamesItsStatus) {
    const std::pair<const char*, std::optional<int>> cases[] = {
        {R"({"error":{"code":502}})", 502},
        {R"({"error":{"code":1302,"message":"busy"}})", std::nullopt},
        {R"({"type":"error","error":{"type":"overloaded_error"}})", 529},
        {R"({"error":{"type":"tokens","code":"rate_limit_exceeded"}})", 429},
        {R"({"type":"response.failed","response":{"error":{"code":"server_error"}}})", 500},
    };
    for (const auto& [document, status] : cases)
        EXPECT_EQ(status_of_error(core::parsed(document)), status) << document;
}

}  // namespace
}  // namespace ravo::protocol
