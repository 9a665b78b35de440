#include "core/toml_edit.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/toml.hpp"

namespace ravo::core {
namespace {

TomlEdit opened(std::string text) {
    auto edit = TomlEdit::open(text);
    EXPECT_TRUE(edit) << text << (edit ? "" : edit.error().message);
    return std::move(*edit);
}

const json::value kServer = parsed(R"({"url":"http://x/v1","deep":{"on":false}})");

TEST(TomlEdit, ChangesOnlyWhatItIsAskedTo) {
    const struct {
        const char* name;
        std::string before;
        TomlPath path;
        std::string value;  // as JSON; empty to remove the key
        std::string after;
    } cases[] = {
        {"a value, not its remark",
         "a = 1\nmodel   =  \"o3\"   # fast\nb = 2\n",
         {"model"},
         R"("x")",
         "a = 1\nmodel   =  \"x\"   # fast\nb = 2\n"},
        {"behind the last key, before the tables",
         "#:schema s\n\na = [1, # one\n 2]\n\n[t]\nmodel = 1\n",
         {"model"},
         R"("x")",
         "#:schema s\n\na = [1, # one\n 2]\nmodel = \"x\"\n\n[t]\nmodel = 1\n"},
        {"below the remarks at the top",
         "#:schema s\n\n# t\n[t]\n",
         {"model"},
         R"("x")",
         "#:schema s\nmodel = \"x\"\n\n# t\n[t]\n"},
        {"the remark of a table stays with it",
         "# t\n[t]\n",
         {"model"},
         R"("x")",
         "model = \"x\"\n# t\n[t]\n"},
        {"what looks like a key inside texts",
         "a = '''\nmodel = 1\n'''\nb = \"\"\"\\\"\"\"\nmodel=2\"\"\"\"\n",
         {"model"},
         "3",
         "a = '''\nmodel = 1\n'''\nb = \"\"\"\\\"\"\"\nmodel=2\"\"\"\"\nmodel = 3\n"},
        {"in a table that has a header",
         "[t]\na = 1\n\n[u]\n",
         {"t", "b"},
         "2",
         "[t]\na = 1\nb = 2\n\n[u]\n"},
        {"inside braces",
         "p = { a = { b = 1 } }\n",
         {"p", "r"},
         "{\"x\":[1]}",
         "p = { a = { b = 1 }, r = { x = [1] } }\n"},
        {"a scattered table becomes one",
         "[p.r]\nx = 1\n# mine\n\n[q]\ny = 1\n\n[p.r.s]\nz = 1\n",
         {"p", "r"},
         "{\"x\":2}",
         "# mine\n\n[q]\ny = 1\n\n[p.r]\nx = 2\n"},
        {"a list makes room for a table",
         "[[p]]\na = 1\n[[p]]\na = 2\n",
         {"p", "r"},
         "{\"x\":2}",
         "[p.r]\nx = 2\n"},
        {"dotted and quoted keys",
         "p.\"r\".x = 1\np.'q.r' . y = 2\n\"p\".\"\\u0072\" . z = 3\n",
         {"p", "r"},
         "",
         "p.'q.r' . y = 2\n"},
        {"of several in braces",
         "p = {r.a = 1, q = '}', r.b = 2, s = 3}",
         {"p", "r"},
         "",
         "p = {q = '}', s = 3}"},
        {"a remark behind a removed key stays",
         "a = 1 # why\nb = 2\n",
         {"a"},
         "",
         "# why\nb = 2\n"},
        {"nothing there", "a = 1", {"b", "c"}, "", "a = 1"},
    };
    for (const auto& c : cases) {
        TomlEdit edit = opened(c.before);
        const auto done = c.value.empty() ? edit.remove(c.path) : edit.set(c.path, parsed(c.value));
        EXPECT_TRUE(done) << c.name << ": " << (done ? "" : done.error().message);
        EXPECT_EQ(edit.text(), c.after) << c.name;
    }
}

TEST(TomlEdit, WhatIsSetAndRemovedLeavesNoTrace) {
    for (const std::string text : {
             "",
             "\n",
             "a = 1",
             "a = 1\n",
             "a = 1\n\n\n",
             "# only a remark",
             "[t]\nx = 1",
             "a = 1\r\n\r\n[t]\r\nx = 1\r\n",
             "a = 1\r\n[t]",
             "\xEF\xBB\xBF"
             "a = 1\n[t]\n",
             "\xEF\xBB\xBF[t]",
             "[p]\nmine.url = 1\n",
             "p = { mine = 1 }",
             "p = {}\n",
             "p.mine.url = 1\n",
             "[p.mine]\nurl = 1\n\n# done\n",
             "when = 1979-05-27 07:32:00 # day\n",
             "n = nan\ni = inf\n[[l]]\n[[l]]\n[l.m]\n",
         }) {
        TomlEdit edit = opened(text);
        for (const auto& [path, value] :
             {std::pair{TomlPath{"key"}, json::value("v")}, {TomlPath{"p", "server"}, kServer}}) {
            const auto set = edit.set(path, value);
            ASSERT_TRUE(set) << text << ": " << set.error().message;
            ASSERT_TRUE(edit.find(path)) << edit.text();
            EXPECT_EQ(*edit.find(path), value);
        }
        EXPECT_TRUE(edit.remove({"key"}));
        EXPECT_TRUE(edit.remove({"p", "server"}));
        EXPECT_EQ(edit.text(), text);
    }
}

TEST(TomlEdit, CopiesTheWordsOfAnotherText) {
    const TomlEdit before = opened("a = 0x1F\n[t]\nb = 1\n");
    TomlEdit edit = opened("a = 5 # five\nt = 1\nc = 2\n");
    EXPECT_TRUE(edit.copy({"a"}, before));
    EXPECT_TRUE(edit.copy({"t"}, before));
    EXPECT_TRUE(edit.copy({"c"}, before));
    EXPECT_EQ(edit.text(), "a = 0x1F # five\nt = { b = 1 }\n");
}

TEST(TomlEdit, RefusesAnEditThatWouldBreakTheText) {
    EXPECT_FALSE(TomlEdit::open("a = "));
    // TOML allows no header for a table that dotted keys have created.
    TomlEdit edit = opened("[p]\nq.r = 1\n");
    EXPECT_FALSE(edit.set({"p", "q", "s"}, 2));
    EXPECT_EQ(edit.text(), "[p]\nq.r = 1\n");
}

}  // namespace
}  // namespace ravo::core
