#include "core/record.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/toml.hpp"

namespace ravo::core {
namespace {

enum class Mode { Auto, OpenAi };
constexpr auto spellings(Mode) {
    return std::array{Spelling{"auto", Mode::Auto}, Spelling{"open_ai", Mode::OpenAi},
                      Spelling{"openai", Mode::OpenAi}};
}

struct Habit {
    std::string path;
    bool enabled = true;

    static constexpr std::string_view record_name = "Habit";
    static constexpr auto fields = Fields{
        required("path", &Habit::path),
        defaulted("enabled", &Habit::enabled),
    };
};

struct Everyone {
    static constexpr Tag tag{"kind", "everyone"};
    static constexpr std::string_view record_name = "Everyone";
    static constexpr auto fields = Fields{};
};
struct Named {
    std::string label;
    static constexpr Tag tag{"kind", "named"};
    static constexpr std::string_view record_name = "Named";
    static constexpr auto fields = Fields{required("label", &Named::label)};
};

struct Sample {
    std::uint16_t port = 8787;
    std::vector<Habit> habits;
    std::optional<std::string> note;
    std::optional<std::uint64_t> budget;
    std::optional<std::optional<std::string>> change;
    Mode mode = Mode::Auto;
    float share = 0.1f;
    std::string rules = "built-in";
    std::variant<Everyone, Named> scope;
    bool legacy = false;

    static constexpr std::string_view record_name = "Sample";
    static constexpr auto fields = Fields{
        required("port", &Sample::port),
        defaulted("habits", &Sample::habits),
        optional("note", &Sample::note).alias("remark"),
        defaulted("budget", &Sample::budget).left_out_when_unset(),
        defaulted("change", &Sample::change).left_out_when_unset(),
        defaulted("mode", &Sample::mode),
        defaulted("share", &Sample::share),
        defaulted("rules", &Sample::rules, ""),
        defaulted("scope", &Sample::scope),
        defaulted("legacy", &Sample::legacy).only_read(),
    };
};

std::string failure(std::string_view text) {
    const auto record = read_json<Sample>(text);
    return record ? "no failure" : record.error().message;
}

TEST(Record, WritesDeclaredOrderAndReadsItBack) {
    Sample sample;
    sample.habits = {{"AGENTS.md", false}};
    sample.scope = Named{"codex"};
    sample.mode = Mode::OpenAi;
    const std::string text =
        R"({"port":8787,"habits":[{"path":"AGENTS.md","enabled":false}],"note":null,)"
        R"("mode":"openai","share":0.1,"rules":"built-in","scope":{"kind":"named","label":"codex"}})";
    EXPECT_EQ(write_json(sample), text);
    const auto read = read_json<Sample>(text);
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(write_json(*read), text);
}

TEST(Record, TellsAbsentFromNullAndFromANewRecord) {
    const auto read = read_json<Sample>(R"({"port":1,"change":null,"legacy":true,"unknown":[{}]})");
    ASSERT_TRUE(read);
    EXPECT_EQ(read->rules, "");
    EXPECT_TRUE(read->legacy);
    ASSERT_TRUE(read->change.has_value());
    EXPECT_FALSE(read->change->has_value());
    EXPECT_FALSE(read_json<Sample>(R"({"port":1})")->change.has_value());
}

TEST(Record, AcceptsArraysByPosition) {
    const auto read = read_json<Sample>(R"([80,[["a.md"]],null])");
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(read->habits.at(0).path, "a.md");
}

TEST(Record, FailsInFixedWords) {
    const struct {
        const char *text, *message;
    } cases[] = {
        {"null", "invalid type: null, expected struct Sample"},
        {"{}", "missing field `port`"},
        {R"({"port":70000})", "invalid value: integer `70000`, expected u16"},
        {R"({"port":-1})", "invalid value: integer `-1`, expected u16"},
        {R"({"port":8.0})", "invalid type: floating point `8.0`, expected u16"},
        {R"({"port":"8"})", "invalid type: string \"8\", expected u16"},
        {R"({"habits":["sk-ravo-12345"]})",
         "invalid type: string \"sk-r…\", expected struct Habit"},
        {R"({"habits":{}})", "invalid type: map, expected a sequence"},
        {R"({"port":1,"habits":[{}]})", "missing field `path`"},
        {R"({"rules":1,"habits":null})", "invalid type: null, expected a sequence"},
        {R"({"port":1,"note":"a","remark":"b"})", "duplicate field `note`"},
        {R"({"port":1,"mode":"x"})",
         "unknown variant `x`, expected one of `auto`, `open_ai`, `openai`"},
        {R"({"port":1,"mode":{"x":1}})",
         "unknown variant `x`, expected one of `auto`, `open_ai`, `openai`"},
        {R"({"port":1,"mode":{"auto":1}})", "invalid type: integer `1`, expected unit variant"},
        {R"({"port":1,"mode":{}})", "invalid value: map, expected map with a single key"},
        {R"({"port":1,"mode":2})", "invalid type: integer `2`, expected string or map"},
        {R"({"port":1,"scope":{"kind":"no"}})",
         "unknown variant `no`, expected `everyone` or `named`"},
        {R"({"port":1,"scope":{"kind":"named"}})", "missing field `label`"},
        {"[]", "invalid length 0, expected struct Sample with 10 elements"},
        {"[1,[]]", "invalid length 2, expected struct Sample with 10 elements"},
        {R"([1,[],null,null,null,"auto",1,"",{"kind":"everyone"},true,0])",
         "invalid length 11, expected fewer elements in array"},
    };
    for (const auto& c : cases) EXPECT_EQ(failure(c.text), c.message) << c.text;
    EXPECT_EQ(failure(R"({"port":1,"mode":{"auto":null}})"), "no failure");
}

TEST(Toml, PlainKeysComeBeforeTables) {
    const json::value tree = parsed(
        R"({"table":{"z":1,"list":[{"a":"x"},{"a":"y"}],"b":true},"unset":null,"one":[9878],
            "two":[1,2],"none":[],"text":"first\nsecond \"\"\"","ratio":1.0,"odd key":"\t"})");
    const std::string text = write_toml_tree(tree.get_object());
    EXPECT_EQ(
        text,
        "one = [9878]\ntwo = [\n    1,\n    2,\n]\nnone = []\n"
        "text = \"\"\"\nfirst\nsecond \\\"\\\"\\\"\"\"\"\n"
        "ratio = 1.0\n\"odd key\" = \"\\t\"\n\n"
        "[table]\nz = 1\nb = true\n\n[[table.list]]\na = \"x\"\n\n[[table.list]]\na = \"y\"\n");
    const auto read = parse_toml(text);
    ASSERT_TRUE(read) << read.error().message;
    json::value expected = tree;
    erase_member(expected.get_object(), "unset");
    EXPECT_EQ(*read, expected);
}

TEST(Toml, KeepsAnyText) {
    for (const std::string text : {"\"", "a\"", "\"\"\"\"\n\"", "\n", "a\r\nb\\", "\x7f\n\x01",
                                   "\x7f", "行一\n行二\n", "'''"}) {
        const auto read = parse_toml(write_toml_tree({{"text", text}, {text, text}}));
        ASSERT_TRUE(read) << text << ": " << read.error().message;
        EXPECT_EQ(as_text(find(&*read, "text")), text);
        EXPECT_EQ(as_text(find(&*read, text)), text);
    }
    EXPECT_FALSE(parse_toml("a = 1\na = 2"));
}

}  // namespace
}  // namespace ravo::core
