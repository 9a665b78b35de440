#include "gateway/protocol/refusal_text.hpp"

#include <gtest/gtest.h>

namespace ravo::protocol {
namespace {

TEST(RefusalText, WhatItQuotesFromTheRequestIsLeftOut) {
    constexpr std::string_view kRequest =
        R"({"messages":[{"role":"user","content":[{"type":"text","text":"is the context too long?"},)"
        R"({"type":"image_url"}]}],"temperature":1,"tools":[{"type":"function","function":{)"
        R"("name":"view_image","parameters":{"type":"object","properties":{)"
        R"("context_window":{"type":"number"},"image_url":{},"temperature":{}}}}}]})";
    const struct {
        const char *refusal, *read;
    } cases[] = {
        {"Invalid schema for function 'view_image': In context=('properties', 'context_window')",
         "Invalid schema for function '…': In context=('properties', '…')"},
        {"Unknown name \"type\" at 'tools[0].parameters.properties[context_window]'",
         "Unknown name \"type\" at 'tools[0].parameters.properties[…]'"},
        {R"({"message":"I can't read \"is the context too long?\"."})",
         R"({"message":"I can't read \"…\"."})"},
        {"'temperature' is not supported", "'temperature' is not supported"},
        {"unknown variant `image_url`, expected `text`",
         "unknown variant `image_url`, expected `text`"},
    };
    for (const auto& c : cases) EXPECT_EQ(without_quotations(c.refusal, kRequest), c.read);
}

TEST(RefusalText, IsTheSameWithAnotherId) {
    EXPECT_EQ(
        without_ids(R"({"message":"at most 8192 tokens","request_id":"req_011CSHoEeqs5C35K"})"),
        without_ids(R"({"message":"at most 8192 tokens","request_id":"req_9Xb2ZwQv7Lr41TyPm"})"));
    EXPECT_NE(without_ids("at most 8192 tokens"), without_ids("at most 4096 tokens"));
}

}  // namespace
}  // namespace ravo::protocol
