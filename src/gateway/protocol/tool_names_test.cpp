/*
 * Checks that tools declared in the shape of the Responses API become Chat Completions functions
 * with unique names, and that each name leads back to the one the client used. The tests build a
 * `Declared`, which runs the conversion and keeps both results: the chat tools for the upstream
 * and the meta that links the two sides. They then ask the meta in both directions and compare the
 * written tools as text.
 */
#include "gateway/protocol/tool_names.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;
using testing::ElementsAre;

// Converts the declarations while it is built, so that a test sees the tools and the meta of the
// same conversion.
struct Declared {
    json::array chat_tools;
    ChatToolMeta meta;

    explicit Declared(std::string_view tools) {
        meta.has_declared_tools = true;
        const auto declarations = parsed(tools);
        for (const auto& tool : declarations.get_array())
            push_response_tool_as_chat(tool, "", chat_tools, meta);
    }
    // Keeps the order of `chat_tools`. Each of them must have a `function.name`, because the
    // optional is read without a check.
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const auto& tool : chat_tools)
            names.emplace_back(*core::as_text(core::find(&tool, "function", "name")));
        return names;
    }
};

TEST(ToolNames, EveryToolFindsItsWayBack) {
    const Declared all(R"([
        {"type":"function","name":"a__x"},
        {"type":"namespace","name":"a","tools":[{"type":"function","name":"x"},
            {"type":"custom","name":"patch"},
            {"type":"namespace","name":"b","children":[{"type":"function","name":"x"}]}]},
        {"type":"namespace","name":" ","tools":[{"type":"function","name":" run "}]},
        {"type":"namespace","name":"a__b","tools":[{"type":"function","name":"x"}]},
        {"type":"namespace","name":"c","tools":[{"type":"function","name":"a__x"}]},
        {"type":"function","name":"run"}, {"type":"function","name":"run"},
        {"type":"tool_search"}, {"type":"custom","name":"patch"},
        {"type":"computer","function":{"name":"click","parameters":{"type":"object"}}}])");
    // The plain `a__x` comes first and keeps its name, so `x` in `a` becomes `a__x__2`. `x` in
    // `a__b` counts as the same tool as `x` in `b` inside `a`, and the second `run` repeats the
    // first, so twelve declarations give ten names. A blank namespace is written as `namespace`,
    // and the spaces around `run` are dropped.
    EXPECT_THAT(all.names(), ElementsAre("a__x", "a__x__2", "a__patch", "a__b__x", "namespace__run",
                                         "c__a__x", "run", "tool_search", "patch", "click"));
    for (const auto& [upstream, tool] : all.meta.tools) {
        EXPECT_EQ(restore_tool_name(upstream, all.meta), tool.client);
        EXPECT_EQ(upstream_tool_name(tool.client, all.meta), upstream);
        // Both tools named `patch` are custom ones, with and without a namespace, so the client's
        // name is enough to tell the expected kind.
        EXPECT_EQ(tool_kind(upstream, all.meta), tool.client.name == "patch" ? ToolKind::Custom
                                                 : tool.client.name == "tool_search"
                                                     ? ToolKind::Search
                                                     : ToolKind::Function);
    }
    // A repeated tool that was added to only one of the two would show here.
    EXPECT_EQ(all.meta.tools.size(), all.chat_tools.size());
}

TEST(ToolNames, LongNamesAreCutAndStillFindTheirWayBack) {
    // Uncut, a name would take 5 + 30 + 4 characters for the namespace, 2 for the separator and 40
    // for the tool, 81 in all.
    const std::string server(30, 's'), tool(40, 't');
    const Declared all(R"([{"type":"namespace","name":"mcp__)" + server +
                       R"(_one","tools":[{"type":"function","name":")" + tool +
                       R"("}]},{"type":"namespace","name":"mcp__)" + server +
                       R"(_two","tools":[{"type":"function","name":")" + tool + R"("}]}])");
    // The tool keeps its 40 characters and the namespace shrinks to 22, which makes 64 with the
    // separator. Both namespaces begin with the same 35 characters, so cutting off their ends
    // alone would make them equal.
    EXPECT_THAT(all.names(),
                ElementsAre("mcp__ssssss_bbebcb66_e__" + tool, "mcp__ssssss_ae8cf1ec_o__" + tool));
    for (const auto& [upstream, declared] : all.meta.tools) {
        EXPECT_EQ(upstream.size(), 64u);
        EXPECT_EQ(restore_tool_name(upstream, all.meta), declared.client);
        EXPECT_EQ(upstream_tool_name(declared.client, all.meta), upstream);
    }
    // These 27 characters take 81 bytes, three each. A cut after exactly 64 bytes would split one
    // of them.
    EXPECT_TRUE(
        core::is_utf8(fit_tool_name("查询今天上海和北京两地的天气预报以及未来一周的变化趋势")));
}

TEST(ToolNames, ACallWithoutNamespaceMeansTheOnlyToolOfItsName) {
    const ChatToolMeta meta = Declared(R"([
        {"type":"namespace","name":"fs","tools":[
            {"type":"function","name":"read"},{"type":"function","name":"both"}]},
        {"type":"namespace","name":"db","tools":[{"type":"function","name":"both"}]}])")
                                  .meta;
    // Only `fs` has a `read`, so the name is clear without its namespace.
    EXPECT_EQ(upstream_tool_name({"read", ""}, meta), "fs__read");
    // A name that already has the upstream's form doesn't get a second prefix.
    EXPECT_EQ(upstream_tool_name({"fs__read", ""}, meta), "fs__read");
    // Two namespaces have a `both`, so the name stays as it is and neither tool is picked.
    EXPECT_EQ(upstream_tool_name({"both", ""}, meta), "both");
    EXPECT_EQ(upstream_tool_name({"both", "db"}, meta), "db__both");
    // An undeclared namespace is still joined to the name. The `read` in `fs` must not answer for
    // it.
    EXPECT_EQ(upstream_tool_name({"read", "gone"}, meta), "gone__read");
    EXPECT_EQ(upstream_tool_name({"unheard", ""}, meta), "unheard");
    EXPECT_EQ(restore_tool_name("unheard", meta), (ToolName{"unheard", ""}));
}

TEST(ToolNames, UpstreamsGetPlainFunctions) {
    // A null description becomes an empty one, a missing schema becomes an object without members,
    // and `strict` is dropped. A custom tool takes its raw text through the single member `input`,
    // and its description also carries the original definition.
    const struct {
        const char *tool, *chat_tool;
    } cases[] = {
        {R"({"type":"function","name":"f","description":null,"strict":true})",
         R"({"function":{"description":"","name":"f","parameters":{"properties":{},"type":"object"}},"type":"function"})"},
        {R"({"name":"f","input_schema":{"type":"object"},"description":"does"})",
         R"({"function":{"description":"does","name":"f","parameters":{"type":"object"}},"type":"function"})"},
        {R"({"type":"custom","name":"p","description":"Edits."})",
         R"({"function":{"description":"Edits.\n\nOriginal tool definition:\n{\"description\":\"Edits.\",\"name\":\"p\",\"type\":\"custom\"}","name":"p","parameters":{"properties":{"input":{"description":"Raw string input for the original custom tool.","type":"string"}},"required":["input"],"type":"object"}},"type":"function"})"},
        {R"({"type":"tool_search"})",
         R"({"function":{"description":"Search and load tools for the current task.","name":"tool_search","parameters":{"properties":{"query":{"type":"string"}},"required":["query"],"type":"object"}},"type":"function"})"},
    };
    // Sorted members make the text independent of the order in which the conversion adds them.
    // `at(0)` throws if the tool was left out.
    for (const auto& c : cases)
        EXPECT_EQ(core::write_sorted(Declared("[" + std::string(c.tool) + "]").chat_tools.at(0)),
                  c.chat_tool);
    // None of these can be called as a function: they lack a usable name or a schema, or aren't
    // objects at all. An unknown type alone is no reason to drop a tool, as `computer` in the
    // first test shows.
    EXPECT_THAT(Declared(R"([{"type":"web_search"},{"type":"function","name":" "},7,
                             {"type":"custom"},{"type":"new","name":"no schema"}])")
                    .names(),
                ElementsAre());
}

TEST(ToolNames, ToolsLoadedLaterAreFoundAmongTheItems) {
    Declared none("[]");
    const auto input = parsed(R"([{"type":"message","content":"hi"},
        {"type":"tool_search_output","tools":[{"type":"function","name":"late"}]}])");
    EXPECT_TRUE(collect_input_declared_tools(input, none.chat_tools, none.meta));
    EXPECT_THAT(none.names(), ElementsAre("late"));
    // `tools` in an ordinary message don't count. The result speaks only of this input, since
    // `late` is still in the list from the call before.
    EXPECT_FALSE(collect_input_declared_tools(parsed(R"([{"type":"message","tools":[]}])"),
                                              none.chat_tools, none.meta));
}

TEST(ToolNames, WithoutDeclarationsTheUsualCustomToolsAreKnown) {
    EXPECT_EQ(tool_kind("apply_patch", {}), ToolKind::Custom);
    EXPECT_EQ(tool_kind("bash", {}), ToolKind::Function);
    // Once a client declares its tools, a familiar name that isn't among them is no longer taken
    // for a custom tool.
    EXPECT_EQ(tool_kind("apply_patch", Declared(R"([{"type":"function","name":"f"}])").meta),
              ToolKind::Function);
}

}  // namespace
}  // namespace ravo::protocol
