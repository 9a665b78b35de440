/*
 * Compares whole serialized Responses objects with the exact text that a client would get for a
 * Chat answer. The helpers fix the model name, the clock and the id seed, so ids and times are the
 * same in every run. Successful cases go through output_of, which also checks the status, while
 * the failure cases look at the status, id and error of the response themselves. Separate tests
 * cover custom tool input, commands that the model writes into its text, and answers that cannot
 * be used.
 */
#include "gateway/protocol/responses_answer.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "gateway/protocol/command_mode.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

// The fraction matters: the expected created_at is 7, so 7.9 seconds are cut down and not rounded
// up to 8.
const core::FakeClock kAnswerClock("1970-01-01T00:00:07.900Z");

// The seed "1" shows up in the generated ids, such as msg_ravo_1_0. The body is parsed again so
// that a test can look at single members.
json::value whole_response(std::string_view answer, const ChatToolMeta& meta = {}) {
    return parsed(chat_json_to_responses_body(answer, "m", meta, kAnswerClock, ResponseIds("1")));
}

// Returns the output for an answer with this message.
std::string output_of(const std::string& message, const ChatToolMeta& meta = {}) {
    // The message is pasted in as raw JSON, so callers must pass a complete JSON object and not
    // plain text.
    const auto response = whole_response(
        R"({"id":"i","choices":[{"finish_reason":"stop","message":)" + message + "}]}", meta);
    // Checked here for each message, so the tables below need to list only the output.
    EXPECT_EQ(core::as_text(&response.at("status")), "completed");
    return core::write_sorted(response.at("output"));
}

// The two text parts "a" and "b" end up as one part, "ab". For usage, input_tokens (3) wins over
// prompt_tokens (9). The output count is already the largest unsigned 64-bit number, so adding 3
// would wrap around to 2; the expected total stays at the maximum instead.
TEST(ResponsesAnswer, IsAWholeResponseWithSortedMembers) {
    EXPECT_EQ(
        chat_json_to_responses_body(
            R"({"choices":[{"message":{"content":[{"annotations":[],"text":"a"},{"text":"b"}]}}],
                "usage":{"input_tokens":3,"prompt_tokens":9,"completion_tokens":18446744073709551615}})",
            "m", {}, kAnswerClock, ResponseIds("1")),
        R"({"created_at":7,"error":null,"id":"ravo-resp-1","incomplete_details":null,"model":"m","object":"response","output":[{"content":[{"annotations":[],"text":"ab","type":"output_text"}],"id":"msg_ravo_1_0","role":"assistant","status":"completed","type":"message"}],"output_text":"ab","parallel_tool_calls":false,"status":"completed","store":false,"tool_choice":"auto","usage":{"input_tokens":3,"input_tokens_details":{"cached_tokens":0},"output_tokens":18446744073709551615,"output_tokens_details":{"reasoning_tokens":0},"total_tokens":18446744073709551615}})");
}

// Null content still gives a message, with an empty text. Reasoning without content appears twice,
// as a reasoning item and as the visible text. Arguments given as an object keep their member
// order (b before a), and the text "null" becomes "{}". The last number of an item id is its place
// in the output, so the message after a reasoning item ends in _1. The names apply_patch and exec
// give custom tool calls here although the metadata is empty.
TEST(ResponsesAnswer, HoldsWhatTheMessageHolds) {
    const struct {
        const char *message, *output;
    } cases[] = {
        {R"({"content":null})",
         R"([{"content":[{"annotations":[],"text":"","type":"output_text"}],"id":"msg_ravo_1_0","role":"assistant","status":"completed","type":"message"}])"},
        {R"({"reasoning":"Hm"})",
         R"([{"id":"rs_ravo_1_0","summary":[{"text":"Hm","type":"summary_text"}],"type":"reasoning"},{"content":[{"annotations":[],"text":"Hm","type":"output_text"}],"id":"msg_ravo_1_1","role":"assistant","status":"completed","type":"message"}])"},
        {R"({"tool_calls":[{"function":{"name":"f","arguments":{"b":1,"a":2}}},{"function":{"name":"g","arguments":"null"}}]})",
         R"([{"arguments":"{\"b\":1,\"a\":2}","call_id":"call_ravo_1_0","id":"fc_ravo_1_0","name":"f","status":"completed","type":"function_call"},{"arguments":"{}","call_id":"call_ravo_1_1","id":"fc_ravo_1_1","name":"g","status":"completed","type":"function_call"}])"},
        {R"({"tool_calls":[{"id":"c","function":{"name":"apply_patch","arguments":" *** Begin "}}]})",
         R"([{"call_id":"c","id":"ctc_ravo_1_0","input":"*** Begin","name":"apply_patch","status":"completed","type":"custom_tool_call"}])"},
        {R"({"tool_calls":[{"id":"c","function":{"name":"exec","arguments":"{\"input\":{\"a\":1}}"}}]})",
         R"([{"call_id":"c","id":"ctc_ravo_1_0","input":"{\"a\":1}","name":"exec","status":"completed","type":"custom_tool_call"}])"},
    };
    // The comparison is on text, so a changed member order inside the arguments string fails too.
    for (const auto& c : cases) EXPECT_EQ(output_of(c.message), c.output);
}

// The text is found under `input`, under another single member, in a JSON string (even one that
// holds JSON again), in a command list after the tool's name, or one level deeper. The same object
// written twice counts once. Extra members such as workdir do no harm when `input` is there. Where
// no single text stands out, the arguments reach the tool unchanged.
TEST(ResponsesAnswer, ACustomToolGetsItsTextHoweverTheModelWrapsIt) {
    const struct {
        const char *arguments, *input;
    } cases[] = {
        {R"({"input":"*** Begin\n"})", "*** Begin\n"},
        {R"({"patch":"*** Begin\n"})", "*** Begin\n"},
        {R"("*** Begin\n")", "*** Begin\n"},
        {R"("{\"input\":\"*** Begin\\n\"}")", "*** Begin\n"},
        {R"({"command":["apply_patch","*** Begin\n"]})", "*** Begin\n"},
        {R"({"input":{"patch":"*** Begin\n"},"strict":true})", "*** Begin\n"},
        {R"({"input":"*** Begin\n"}{"input":"*** Begin\n"})", "*** Begin\n"},
        {R"({"input":"*** Begin\n","workdir":"/x"})", "*** Begin\n"},
        // Without `input`, it isn't clear which text is meant.
        {R"({"patch":"a","workdir":"b"})", R"({"patch":"a","workdir":"b"})"},
        {R"("a" + "b")", R"("a" + "b")"},
        {"{}", "{}"},
    };
    for (const auto& c : cases) {
        // The arguments go in as a string value, and write_sorted escapes them. A case that starts
        // with a quotation mark is therefore a JSON string inside a JSON string.
        const json::value call = json::object{
            {"id", "c"}, {"function", {{"name", "apply_patch"}, {"arguments", c.arguments}}}};
        // output_of returns the output array as text, so it is parsed again to get at the single
        // item.
        const auto item =
            parsed(output_of(core::write_sorted(json::object{{"tool_calls", json::array{call}}})))
                .at(0);
        EXPECT_EQ(core::as_text(&item.at("input")), c.input) << c.arguments;
    }
}

// In command mode, a marked command in the content becomes a shell_command call, and a notice
// takes the place of the written text. If the message also has real tool calls, these are used and
// the written command gives no call, but the notice still replaces the text.
TEST(ResponsesAnswer, WrittenCommandsCountWhenThereAreNoCalls) {
    ChatToolMeta meta;
    meta.has_declared_tools = meta.command_mode = true;
    // This is one JSON member without braces, so that the second case can put tool_calls beside
    // it.
    const std::string written = R"("content":"[[RAVO_CMD]]{\"command\":\"ls\"}[[/RAVO_CMD]]")";
    // Ends with a comma, so each case appends its call as the second item. The notice is pasted in
    // without escaping and so must not contain characters that JSON would escape.
    const std::string notice =
        R"([{"content":[{"annotations":[],"text":")" + std::string(kCommandModeNotice) +
        R"(","type":"output_text"}],"id":"msg_ravo_1_0","role":"assistant","status":"completed","type":"message"},)";
    // The call id comes from the response id plus a count of commands (_cmd_0), while the item id
    // counts output items. The notice is item 0, so the call is fc_ravo_1_1.
    EXPECT_EQ(
        output_of("{" + written + "}", meta),
        notice +
            R"({"arguments":"{\"command\":\"ls\"}","call_id":"ravo-resp-1_cmd_0","id":"fc_ravo_1_1","name":"shell_command","status":"completed","type":"function_call"}])");
    EXPECT_EQ(
        output_of("{" + written + R"(,"tool_calls":[{"id":"c","function":{"name":"f"}}]})", meta),
        notice +
            R"({"arguments":"{}","call_id":"c","id":"fc_ravo_1_1","name":"f","status":"completed","type":"function_call"}])");
    // A shell block inside the thoughts is not a command. The output must be the same with and
    // without command mode.
    const char* thought = R"({"reasoning_content":"```bash\ntouch x\n``` would be wrong"})";
    EXPECT_EQ(output_of(thought, meta), output_of(thought)) << "no command";
}

// An error member wins even when choices are present, and its text is used if it has one. An error
// that is a number gives the general message, and so does an answer with only `code` and
// `message`, whose "x" is not passed on. The id is ravo-resp-error whatever seed the caller gave.
TEST(ResponsesAnswer, AnUnusableAnswerIsAFailure) {
    const struct {
        const char *answer, *message;
    } cases[] = {
        {" \n", "上游返回空响应体"},
        {"<html>", "上游返回非法 JSON：syntax error at byte 0"},
        {R"({"error":{"message":"quota"},"choices":[{}]})", "quota"},
        {R"({"error":"no"})", "no"},
        {R"({"error":7})", "上游返回错误响应"},
        {R"({"code":null,"message":"x"})", "上游返回错误响应"},
        {R"({"choices":[]})", "上游返回空 choices / 无有效内容"},
    };
    for (const auto& c : cases) {
        const auto response = whole_response(c.answer);
        EXPECT_EQ(core::as_text(&response.at("status")), "failed");
        EXPECT_EQ(core::as_text(&response.at("id")), "ravo-resp-error");
        EXPECT_EQ(core::write_sorted(response.at("error")),
                  R"({"code":null,"message":")" + std::string(c.message) +
                      R"(","param":null,"type":"upstream_error"})");
    }
    // An error that is null, blank or an empty object does not count, nor does a `code` next to
    // choices. An answer that is an array is no error body either.
    for (const char* answer : {R"({"error":null,"choices":[]})", R"({"error":" "})",
                               R"({"error":{}})", R"({"code":400,"choices":[]})", "[]"})
        EXPECT_FALSE(is_openai_compat_error_body(parsed(answer))) << answer;
}

}  // namespace
}  // namespace ravo::protocol
