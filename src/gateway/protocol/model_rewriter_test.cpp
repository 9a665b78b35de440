/*
 * Checks the edits to requests, to whole answers and to streams, mostly with tables of inputs and
 * the exact text expected. Exact text matters because unchanged JSON must keep its bytes, while
 * changed JSON comes out compact and with sorted keys. The stream tests feed a `ModelRewriter`
 * through `push` and read the rest with `finish`. Since a rewriter remembers the calls it has
 * seen, cases that must not affect each other each build their own.
 */
#include "gateway/protocol/model_rewriter.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

// The padded name shows the trimming. The other cases, down to a request that is no object at all,
// must fall back to the default instead of failing.
TEST(ModelRewriter, NamesTheModelThatTheClientAskedFor) {
    const struct {
        const char *request, *model;
    } cases[] = {
        {R"({"model":" gpt "})", "gpt"},
        {R"({"model":"  "})", "kotai"},
        {R"({"model":42})", "kotai"},
        {"{}", "kotai"},
        {"null", "kotai"},
    };
    for (const auto& c : cases) EXPECT_EQ(client_visible_model(parsed(c.request)), c.model);
}

// Besides the limits, the table covers the form of the request: members keep their order, a new
// `model` or `max_tokens` goes to the end, and a body that is no JSON object is sent on with the
// same bytes, down to the space in `[ 1]`.
TEST(ModelRewriter, SendsTheUpstreamsModelAndAnOutputLimit) {
    const struct {
        const char* request;
        std::optional<std::uint64_t> limit;
        const char* sent;
    } cases[] = {
        {R"({"n":1,"model":"a"})", {}, R"({"n":1,"model":"up"})"},
        {"{}", 9, R"({"model":"up","max_tokens":9})"},
        {R"({"max_tokens":null})", 9, R"({"max_tokens":9,"model":"up"})"},
        {R"({"max_tokens":5})", 9, R"({"max_tokens":5,"model":"up"})"},
        {R"({"max_completion_tokens":5,"max_tokens":null})", 9,
         R"({"max_completion_tokens":5,"max_tokens":null,"model":"up"})"},
        {"[ 1]", 9, "[ 1]"},
        {"no json", 9, "no json"},
    };
    for (const auto& c : cases) {
        const RequestBody body{std::string(c.request)};
        RequestEdit request(body);
        rewrite_model(request, "up", c.limit, "id");
        EXPECT_EQ(request.text(), c.sent);
    }
}

// The first case does have a `model`, though null, and so shows the contrast: it is replaced and
// the text is written anew. The others have none at the top level, or can't be parsed, and keep
// even their spacing.
TEST(ModelRewriter, LeavesAnswersWithoutAModelAsTheyAre) {
    const struct {
        const char *answer, *sent;
    } cases[] = {
        {R"({ "x": 1, "model": null })", R"({"model":"me","x":1})"},
        {R"({ "message": {"model": "up"} })", R"({ "message": {"model": "up"} })"},
        {R"({"model": )", R"({"model": )"},
        {R"(["model"])", R"(["model"])"},
    };
    for (const auto& c : cases) EXPECT_EQ(rewrite_json_model(c.answer, "me"), c.sent);
}

// The cases also pin down what a rewritten line looks like: `data:` gains a space and a `\r` at
// its end is lost. Comment lines, lines that begin with a space and JSON with invalid UTF-8 pass
// unchanged. The last case is a whole JSON document instead of a stream, which only `finish` can
// release.
TEST(ModelRewriter, RewritesStreamsWhereverTheyAreCut) {
    const struct {
        std::string stream, sent;
    } cases[] = {
        {"data:{\"x\":1,\"model\":\"up\"}\n\ndata: {\"model\":7}\n\ndata: [DONE]\n\n",
         "data: {\"model\":\"me\",\"x\":1}\n\ndata: {\"model\":\"me\"}\n\ndata: [DONE]\n\n"},
        {"event: a\r\ndata: {\"model\":\"up\"}\r\n\r\n: {\"model\":1}\r\n\r\n",
         "event: a\r\ndata: {\"model\":\"me\"}\n\r\n: {\"model\":1}\r\n\r\n"},
        {"data: {\"m\": {\"model\":\"up\"}}\n\n data: {\"model\":1}\n\n",
         "data: {\"m\": {\"model\":\"up\"}}\n\n data: {\"model\":1}\n\n"},
        {"data: {\"model\":\"\xff\"}\n\ndata: {\"model\":\"up\"}",
         "data: {\"model\":\"\xff\"}\n\ndata: {\"model\":\"me\"}"},
        {" {\n\"model\": \"up\"\n}\n", "{\"model\":\"me\"}"},
    };
    // Every piece size from one byte up to the whole stream is tried, so each cut within a line, a
    // name or a line ending occurs. The result must not depend on it.
    for (const auto& c : cases)
        for (std::size_t step = 1; step <= c.stream.size(); ++step) {
            // Built anew for each step, so that no bytes or calls of the last round are left in
            // it.
            ModelRewriter rewriter("me");
            std::string sent;
            for (std::size_t at = 0; at < c.stream.size(); at += step)
                sent += rewriter.push(std::string_view(c.stream).substr(at, step));
            EXPECT_EQ(sent + rewriter.finish(), c.sent) << step;
        }
}

TEST(ModelRewriter, HidesTheUsageFromClientsThatDidNotAsk) {
    const std::string start =
        "data: {\"choices\":[{\"delta\":{}}],\"model\":\"up\",\"usage\":null}\n\n";
    // Has usage and a choice in one chunk. It must not be hidden, or the client would lose the
    // choice.
    const std::string end =
        "data: {\"choices\":[{\"delta\":{}}],\"usage\":{\"prompt_tokens\":1}}\n\n";
    const std::string usage = "data: {\"choices\":[],\"usage\":{\"prompt_tokens\":1}}\n\n";
    // Has no choice either, but no usage, so it must get through. It guards against hiding each
    // chunk whose `choices` is empty.
    const std::string filter = "data: {\"choices\":[],\"prompt_filter_results\":[]}\n\n";
    ModelRewriter hiding("me", true), telling("me");
    // One push carries five events: `start` loses its null usage and gets the client's model,
    // `usage` vanishes together with its empty line, and the other three keep their bytes.
    EXPECT_EQ(hiding.push(filter + start + end + usage + "data: [DONE]\n\n"),
              filter + "data: {\"choices\":[{\"delta\":{}}],\"model\":\"me\"}\n\n" + end +
                  "data: [DONE]\n\n");
    EXPECT_EQ(telling.push(usage), usage);
    // Some upstreams write no empty line between their events.
    EXPECT_EQ(hiding.push("data: {\"choices\":[{}]}\n" + usage.substr(0, usage.size() - 1) +
                          "data: [DONE]\n\n"),
              "data: {\"choices\":[{}]}\ndata: [DONE]\n\n");
}

// Clients put the pieces of a call together by its number, and need its id for the result.
TEST(ModelRewriter, EachCallHasANumberAndAnId) {
    const auto event = [](std::string_view call) {
        return R"(data: {"choices":[{"delta":{"tool_calls":[)" + std::string(call) + "]}}]}\n\n";
    };
    // The keys are already sorted. The expected text can therefore be compared directly, whether
    // or not the rewriter had to write the event again.
    const std::string first = R"({"function":{"arguments":"{}","name":"f"},"id":"a","index":0})";
    ModelRewriter rewriter("me");
    EXPECT_EQ(rewriter.push(event(first)), event(first));
    // A second call with the number 0 but another id is a new call, so it becomes 1. Its
    // arguments, sent as an object, become text.
    EXPECT_EQ(
        rewriter.push(event(R"({"function":{"arguments":{"b":1},"name":"f"},"id":"b","index":0})")),
        event(R"({"function":{"arguments":"{\"b\":1}","name":"f"},"id":"b","index":1})"));
    const std::string third = rewriter.push(event(R"({"function":{"name":"g"},"id":""})"));
    // The new id is random, so only its start can be checked.
    EXPECT_THAT(third, testing::HasSubstr(R"("id":"call_)"));
    EXPECT_THAT(third, testing::HasSubstr(R"("index":2)"));
    // A piece without number, id or name continues the latest call. It gets the number 2, but no
    // second id, which would look like another call.
    EXPECT_EQ(rewriter.push(event(R"({"function":{"arguments":"{"}})")),
              event(R"({"function":{"arguments":"{"},"index":2})"));
}

// Agents only run the calls of an answer that ends with "tool_calls".
TEST(ModelRewriter, AnAnswerWithCallsEndsWithThem) {
    const std::string call = R"("tool_calls":[{"function":{"arguments":"{}"},"id":"a","index":0}])";
    const struct {
        const char *calls, *reason, *told;
    } cases[] = {
        {call.c_str(), "stop", "tool_calls"},
        {call.c_str(), "function_call", "tool_calls"},
        {call.c_str(), "tool_calls", "tool_calls"},
        {call.c_str(), "length", "length"},
        {R"("tool_calls":[])", "stop", "stop"},
        {R"("function_call":{"name":"f"})", "function_call", "function_call"},
    };
    // Each reason is checked in both forms. In the stream, the calls and the reason are in
    // separate events, so the correction only works if the rewriter remembers the calls.
    for (const auto& c : cases) {
        const auto whole = [&](const char* reason) {
            return fmt::format(R"({{"choices":[{{"finish_reason":"{}","message":{{{}}}}}]}})",
                               reason, c.calls);
        };
        const auto events = [&](const char* reason) {
            return fmt::format(
                "data: {{\"choices\":[{{\"delta\":{{{}}}}}]}}\n\n"
                "data: {{\"choices\":[{{\"finish_reason\":\"{}\"}}]}}\n\n",
                c.calls, reason);
        };
        EXPECT_EQ(rewrite_json_model(whole(c.reason), "me"), whole(c.told));
        EXPECT_EQ(ModelRewriter("me").push(events(c.reason)), events(c.told));
    }
}

// Both events hold a call with the number 0, but in different choices. If they shared one count,
// the second call would be renumbered to 1.
TEST(ModelRewriter, EachOfSeveralAnswersCountsItsOwnCalls) {
    ModelRewriter rewriter("me");
    for (const std::string number : {"0", "1"}) {
        const std::string event =
            R"(data: {"choices":[{"delta":{"tool_calls":[{"function":{"arguments":"{}",)"
            R"("name":"f"},"id":"c)" +
            number + R"(","index":0}]},"index":)" + number + "}]}\n\n";
        EXPECT_EQ(rewriter.push(event), event);
    }
}

TEST(ModelRewriter, PassesEventsOnAsSoonAsTheyAreComplete) {
    for (const std::string end : {"\n", "\r\n"}) {
        ModelRewriter rewriter("me");
        EXPECT_EQ(rewriter.push("data: {\"model\":"), "");
        EXPECT_EQ(rewriter.push("1}" + end), "");
        // The empty line completes the event at once, while the `data:` after it waits for
        // `finish`. With `\r\n`, the rewritten line ends in `\n`, but the empty line keeps its
        // `\r\n`.
        EXPECT_EQ(rewriter.push(end + "data:"), "data: {\"model\":\"me\"}\n" + end);
        EXPECT_EQ(rewriter.finish(), "data:");
        EXPECT_EQ(rewriter.finish(), "");
    }
}

// Sends 100 million bytes without a line ending. More than half must come out before `finish`, so
// the buffer has a bound, and the total shows that no byte is lost or added.
TEST(ModelRewriter, KeepsNoFileBack) {
    ModelRewriter rewriter("me");
    const std::string piece(1'000'000, 'x');
    std::size_t passed = 0;
    for (int i = 0; i < 100; ++i) passed += rewriter.push(piece).size();
    EXPECT_GT(passed, 50 * piece.size());
    EXPECT_EQ(passed + rewriter.finish().size(), 100 * piece.size());
}

}  // namespace
}  // namespace ravo::protocol
