#include "core/json.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "core/testing.hpp"

namespace ravo::core {
namespace {

TEST(Json, NumbersComeBackAsTheyWereSent) {
    for (const char* text :
         {"0.7", "1.0", "1234567890123456789", "18446744073709551615", "-9223372036854775808",
          "0.1", "1e-7", "1.5e300", "5e-324", "1.7976931348623157e308", "0.30000000000000004",
          "123456789.125", "1000000000000000.0", "1e16", "0.0001234", "-0.0"}) {
        const auto value = parse_json(text);
        ASSERT_TRUE(value) << text;
        const std::string written = write_compact(*value);
        EXPECT_EQ(parsed(written), *value) << text;
        EXPECT_EQ(written, text);
    }
    EXPECT_EQ(write_compact(parsed("-0")), "-0.0");
    EXPECT_EQ(write_compact(parsed("100000000000000000000")), "1e20");
    EXPECT_EQ(write_compact(json::value(std::nan(""))), "null");
}

TEST(Json, RefusesWhatIsNotOneValue) {
    for (const char* text :
         {"", "  ", "{", "[1,]", "{} {}", "nul", "1e400", "12.5e9223372036854775807", "\"\xff\"",
          "'a'", "01", "1.", "\"\n\"", R"("\x")", R"("\u12")", R"({"a" 1})", R"({"a":1,})"})
        EXPECT_FALSE(parse_json(text)) << text;
    const std::string deep(128, '[');
    EXPECT_TRUE(parse_json(deep + std::string(128, ']')));
    EXPECT_FALSE(parse_json("[" + deep + std::string(129, ']')));
}

// The code handles many characters at a time, so a fault may show at some lengths only.
TEST(Json, TextsOfAnyLengthKeepTheirCharacters) {
    const std::string special = "\"\\/\n\x01é中😀";
    for (std::size_t before = 0; before < 200; ++before)
        for (const std::size_t after : {0, 1, 70}) {
            const std::string text = std::string(before, 'a') + special + std::string(after, 'b');
            const std::string written = write_compact(json::value(text));
            EXPECT_EQ(written, "\"" + std::string(before, 'a') + R"(\"\\/\n\u0001é中😀)" +
                                   std::string(after, 'b') + "\"");
            EXPECT_EQ(parsed(written), json::value(text));
        }
    EXPECT_EQ(parsed(R"("\ud83d\ude00\u00e9\/\b")"), json::value("😀é/\b"));
}

TEST(Json, PartsOfALongTextOutliveIt) {
    std::string text = R"({"kept":["a text that needs memory"],"rest":[)";
    for (int i = 0; i < 5000; ++i) text += "\"" + std::string(i % 50, 'x') + "\",";
    auto whole = parse_long_json(text + "0]}").value();
    EXPECT_EQ(whole, parsed(text + "0]}"));
    json::value kept = *find(&whole, "kept");
    json::value moved = std::move(*find(&whole, "rest"));
    whole = nullptr;
    for (int i = 0; i < 100; ++i) kept.get_array().push_back(moved.get_array().at(i));
    EXPECT_EQ(kept.get_array().size(), 101);
    EXPECT_EQ(as_text(&kept.get_array().front()), "a text that needs memory");
    EXPECT_FALSE(parse_long_json("{"));
}

TEST(Json, HalfACharacterIsReplaced) {
    for (const char* text : {R"("a\ud83d")", R"("a\ude00")"})
        EXPECT_EQ(parsed(text), json::value("a\uFFFD")) << text;
    EXPECT_EQ(parsed(R"("\ud83d\u0041\ud83d\ud83d\ude00\ud83d\n")"),
              json::value("\uFFFDA\uFFFD😀\uFFFD\n"));
    EXPECT_FALSE(parse_json(R"("\ud83d\u00")"));
    EXPECT_FALSE(parse_foreign_json(R"("\ud83d")"));
}

TEST(Json, TakesTheFirstOfSeveralValues) {
    std::string_view text = R"( {"a":1} {"b":2}x)";
    EXPECT_EQ(take_json(text).value(), parsed(R"({"a":1})"));
    EXPECT_EQ(take_json(text).value(), parsed(R"({"b":2})"));
    EXPECT_FALSE(take_json(text));
    EXPECT_EQ(text, "x");
}

TEST(Json, ARepeatedKeyIsReplacedOrRefused) {
    const char* text = R"({"a":{"b":1,"b":2},"c":3})";
    EXPECT_EQ(write_compact(parsed(text)), R"({"a":{"b":2},"c":3})");
    EXPECT_FALSE(parse_json(text, RepeatedKeys::Refuse));
    EXPECT_TRUE(parse_json(R"([{"a":1},{"a":1}])", RepeatedKeys::Refuse));
}

TEST(Json, WritesInTheOrderThatIsAskedFor) {
    const auto value = parsed(R"({"b":[{"z":1,"é":2,"a":null}],"a":"\u0001\n\"\\/é"})");
    EXPECT_EQ(write_sorted(value), R"({"a":"\u0001\n\"\\/é","b":[{"a":null,"z":1,"é":2}]})");
    EXPECT_EQ(write_compact(value), R"({"b":[{"z":1,"é":2,"a":null}],"a":"\u0001\n\"\\/é"})");
    EXPECT_EQ(write_pretty(parsed(R"({"b":[1,{}],"a":[]})")),
              "{\n  \"b\": [\n    1,\n    {}\n  ],\n  \"a\": []\n}");
}

TEST(Json, WritesAnObjectWithSomeMembersChanged) {
    const auto body = parsed(R"({"model":"a","d":1,"b":{"z":1,"a":2}})");
    EXPECT_EQ(write_compact(body.get_object(), {{"c", 3}, {"model", "x"}}, {"d"}),
              R"({"model":"x","b":{"z":1,"a":2},"c":3})");
}

TEST(Json, ForeignNumbersKeepTheirText) {
    const auto tree = parse_foreign_json(
        R"({"b":[1.0,1e5,-0,1E+400,123456789012345678901234567890,0.10000000000000000000001],)"
        R"("a":"1.0","c":{"z":-7,"y":null}})");
    ASSERT_TRUE(tree) << tree.error().message;
    EXPECT_EQ(write_foreign_json(*tree),
              "{\n  \"a\": \"1.0\",\n  \"b\": [\n    1.0,\n    1e5,\n    -0,\n    1E+400,\n"
              "    123456789012345678901234567890,\n    0.10000000000000000000001\n  ],\n"
              "  \"c\": {\n    \"y\": null,\n    \"z\": -7\n  }\n}");
}

TEST(Json, FindsMembersWithoutComplaint) {
    const auto value = parsed(R"({"error":{"message":"no","code":-1,"count":7}})");
    EXPECT_EQ(as_text(find(&value, "error", "message")), "no");
    EXPECT_EQ(as_count(find(&value, "error", "count")), 7u);
    EXPECT_FALSE(as_count(find(&value, "error", "code")));
    EXPECT_EQ(find(&value, "error", "message", "deeper"), nullptr);
    EXPECT_EQ(find(&value, "other", "message"), nullptr);
}

}  // namespace
}  // namespace ravo::core
