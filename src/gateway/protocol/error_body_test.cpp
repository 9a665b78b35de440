#include "gateway/protocol/error_body.hpp"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace ravo::protocol
