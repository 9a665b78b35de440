#include "core/letters.hpp"

#include <gtest/gtest.h>

namespace ravo::core {
namespace {

TEST(Letters, AreReadableAlsoInsideOfQuotedJson) {
    const struct {
        const char *text, *plain;
    } cases[] = {
        {R"({"a":"\u4e0d\u652F\u6301 \ud83d\ude42\n"})", R"({"a":"不支持 🙂\n"})"},
        {R"({"a":"{\"b\":\"\\u4e0d\"}"})", R"({"a":"{\"b\":\"不\"}"})"},
        {R"(\u0022 \u007f C:\\users \u4e \ud83d)", "\\u0022 \\u007f C:\\\\users \\u4e \uFFFD"},
        {"plain\\", "plain\\"},
    };
    for (const auto& c : cases) EXPECT_EQ(unescape_letters(c.text), c.plain);
}

}  // namespace
}  // namespace ravo::core
