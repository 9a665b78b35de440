#include "gateway/protocol/chat_json.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ChatJson, FragmentsFindTheirToolCall) {
    const struct {
        const char* name;
        const char* fragments;
        std::vector<std::uint64_t> numbers;
    } cases[] = {
        {"numbered", R"([{"index":1,"id":"a"},{"index":0,"id":"b"},{"index":1}])", {1, 0, 1}},
        {"told apart by id alone", R"([{"id":"a"},{},{"id":"a"},{"id":"b"},{}])", {0, 0, 0, 1, 1}},
        {"the id comes late", R"([{},{"id":"a"},{"id":""}])", {0, 0, 0}},
        {"one number for all calls",
         R"([{"index":0,"id":"a","function":{"name":"f","arguments":"{\"x\":"}},
             {"index":0,"id":"b","function":{"name":"f","arguments":"1}"}},
             {"index":0,"id":"c","function":{"name":"f","arguments":""}},
             {"index":0,"function":{"arguments":"{}"}},
             {"index":1,"id":"d","function":{"name":"f"}}])",
         {0, 0, 1, 1, 2}},
        {"neither numbers nor ids",
         R"([{"function":{"name":"f","arguments":"{}"}},{"function":{"name":"f","arguments":"{}"}},
             {"id":"","function":{"name":"g","arguments":{}}},{"function":{"name":"g"}}])",
         {0, 1, 2, 2}},
    };
    for (const auto& c : cases) {
        ToolCallNumbering numbering;
        std::vector<std::uint64_t> numbers;
        const json::value fragments = parsed(c.fragments);
        for (const auto& fragment : fragments.get_array())
            numbers.push_back(*numbering.number_of(fragment));
        EXPECT_EQ(numbers, c.numbers) << c.name;
    }
}

TEST(ChatJson, ErrorsAreToldFromAnswers) {
    const struct {
        const char* answer;
        std::optional<std::string> error;
    } cases[] = {
        {R"({"error":{"message":"no credit","code":1}})", "no credit"},
        {R"({"error":{"message":""},"choices":[]})", ""},
        {R"({"error":{"code":5}})", R"({"code":5})"},
        {R"({"error":"busy"})", R"("busy")"},
        {R"({"message":"busy"})", "busy"},
        {R"({"code":500,"msg":"no such path","success":false})", "no such path"},
        {R"({"choices":null,"base_resp":{"status_code":1008,"status_msg":"no credit"}})",
         "no credit"},
        {R"({"usage":{},"base_resp":{"status_code":0,"status_msg":"success"}})", std::nullopt},
        {R"({"message":"note","choices":[]})", std::nullopt},
        {R"({"error":null,"message":"note"})", std::nullopt},
        {R"({"error":" "})", std::nullopt},
        {R"({"error":{}})", std::nullopt},
        {R"({"choices":[]})", std::nullopt},
    };
    for (const auto& c : cases) EXPECT_EQ(upstream_error(parsed(c.answer)), c.error) << c.answer;
}

}  // namespace
}  // namespace ravo::protocol
