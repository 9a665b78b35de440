/*
 * Checks that the line parser gives the same lines at every piece size, and that reading data and
 * writing frames keep to their edge cases.
 */
#include "gateway/protocol/sse_lines.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using testing::ElementsAre;

TEST(SseLines, AreTheSameWhereverTheBytesAreCut) {
    // Holds characters of three bytes, both kinds of line end, empty lines, a carriage return
    // inside a line and a byte that is no UTF-8, which comes back as U+FFFD.
    const std::string bytes = "data: 你好\r\n\r\n: note\n\n\r\ndata: a\rb\xff\nrest";
    for (std::size_t step = 1; step <= bytes.size(); ++step) {
        SseLineParser parser;
        std::vector<std::string> lines;
        for (std::size_t at = 0; at < bytes.size(); at += step)
            for (auto& line : parser.push(std::string_view(bytes).substr(at, step)))
                lines.push_back(std::move(line));
        EXPECT_THAT(lines, ElementsAre("data: 你好", ": note", "data: a\rb\uFFFD")) << step;
        EXPECT_EQ(parser.take_rest(), "rest");
        EXPECT_EQ(parser.take_rest(), "");
    }
}

TEST(SseLines, CarryDataWithAndWithoutABlank) {
    const struct {
        const char *line, *data;
    } cases[] = {
        {"data: {\"a\":1} ", "{\"a\":1}"},
        {"data:{\"a\":1}", "{\"a\":1}"},
        {"data: [DONE]", "[DONE]"},
        {"{\"a\":1}", "{\"a\":1}"},
        {"event: ping", ""},
        {": {\"a\":1}", ""},
        {"data:", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(data_of_line(c.line), c.data) << c.line;
}

TEST(SseLines, FramesNameTheTypeOfTheirEvent) {
    EXPECT_EQ(format_sse_data(core::parsed(R"({"type":"ping","a":1})")),
              "event: ping\ndata: {\"a\":1,\"type\":\"ping\"}\n\n");
    // Both types give a frame with data only. In the raw text `\n` is a JSON escape, and the
    // writer escapes it again, so the data stays on one line.
    for (const std::string event : {R"({"type":""})", R"({"type":"a\n\ndata: b"})"})
        EXPECT_EQ(format_sse_data(core::parsed(event)), "data: " + event + "\n\n");
}

}  // namespace
}  // namespace ravo::protocol
