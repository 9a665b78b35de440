/*
 * Checks the repair of replayed tool calls with fixed tables and with random conversations. The
 * tables compare exact results of canonicalize_tool_arguments and repair_tool_history, built with
 * the small message helpers. The random test damages the items from replayed_items and sends them
 * through responses_to_chat, the way a whole request goes. Both conversation tests then ask
 * refusal_of about the messages, and an empty answer counts as acceptance.
 */
#include "gateway/protocol/tool_history.hpp"

#include <gtest/gtest.h>

#include <random>

#include "core/testing.hpp"
#include "gateway/protocol/responses_request.hpp"
#include "gateway/protocol/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

// The cases mark where JSON ends and plain text begins. Of two objects in a row the first counts,
// but `5 apples` stays text although it starts with a number. A valid value that is no object is
// wrapped as JSON, so `[1, 2]` does not become a string. Members keep their order.
TEST(ToolHistory, ArgumentsAreAlwaysAnObject) {
    const struct {
        const char *arguments, *canonical;
    } cases[] = {
        {"", "{}"},
        {" {\"b\": 1, \"a\": 2} ", R"({"b":1,"a":2})"},
        {R"({"a":1}{"a":2})", R"({"a":1})"},
        {"ls -la", R"({"input":"ls -la"})"},
        {"5 apples", R"({"input":"5 apples"})"},
        {"[1, 2]", R"({"input":[1,2]})"},
        {"null", R"({"input":null})"},
    };
    for (const auto& c : cases) EXPECT_EQ(canonicalize_tool_arguments(c.arguments), c.canonical);
}

// `arguments` is a JSON value and not a text, so that a case can also pass an object, as some
// clients do.
json::value call(std::string_view id, json::value arguments = "{}") {
    return json::object{{"id", id},
                        {"type", "function"},
                        {"function", {{"name", "f"}, {"arguments", std::move(arguments)}}}};
}
// Without `text` the content is null, as in a message that has nothing but calls.
json::value calls(json::array calls, json::value text = nullptr) {
    return json::object{{"role", "assistant"}, {"content", text}, {"tool_calls", std::move(calls)}};
}
json::value says(std::string_view role, std::string_view text) {
    return json::object{{"role", role}, {"content", text}};
}
json::value result(std::string_view id, std::string_view text) {
    return json::object{{"role", "tool"}, {"tool_call_id", id}, {"content", text}};
}
// The text has to equal the filler of repair_tool_history character by character, because the
// table compares whole messages.
json::value filler(std::string_view id) {
    return result(id, "(工具结果缺失，已由 RAVO 补齐配对)");
}

// Each case is one kind of damage. Blank text does not keep two messages with calls apart, but
// real text does. When the id `a` comes back, the second call and its result become `a_1`, and a
// third result finds no call left and turns into a user message. Two broken calls in one message
// leave a single marker.
TEST(ToolHistory, IsRepaired) {
    const struct {
        const char* name;
        json::array before, after;
    } cases[] = {
        {"a filler stands in front of the result that came",
         {calls({call("a"), call("b", {{"y", 1}, {"x", 1}})}), result("a", "A")},
         {calls({call("a"), call("b", R"({"y":1,"x":1})")}), filler("b"), result("a", "A")}},
        {"parallel calls are one message",
         {calls({call("a")}, " "), calls({call("b")}), result("a", "A"), result("b", "B")},
         {calls({call("a"), call("b")}, " "), result("a", "A"), result("b", "B")}},
        {"unless text comes with them",
         {calls({call("a")}), calls({call("b")}, "so"), result("b", "B"), result("a", "A")},
         {calls({call("a")}), result("a", "A"), calls({call("b")}, "so"), result("b", "B")}},
        {"a call without a name gets one",
         {calls({json::object()})},
         {calls({{{"id", "call_unknown"},
                  {"type", "function"},
                  {"function", {{"name", "unknown_tool"}, {"arguments", "{}"}}}}}),
          filler("call_unknown")}},
        {"a call without a function becomes text, and so does its result",
         {calls({{{"id", "a"}, {"name", "flat"}}, 7}, "so"), result("a", "A"),
          calls({{{"id", "b"}, {"name", "flat"}}}), calls({}, "")},
         {says("assistant", "so\n[invalid tool_call dropped: tool arguments=]"), says("user", "A"),
          says("assistant", "[invalid tool_call dropped: tool arguments=]"),
          says("assistant", "")}},
        {"calls that share an id keep their own results",
         {calls({call("a")}), result("a", "1"), calls({call("a")}), result("a", "2"),
          result("a", "3")},
         {calls({call("a")}), result("a", "1"), calls({call("a_1")}), result("a_1", "2"),
          says("user", "3")}},
    };
    for (const auto& c : cases) {
        // The repair works in place and the table is const, so it gets a copy.
        json::array messages = c.before;
        // The empty meta declares no tools, so the name `f` has to come through unchanged.
        repair_tool_history(messages, {});
        // Sorting makes the order of members irrelevant, while the order of messages still counts.
        EXPECT_EQ(core::write_sorted(messages), core::write_sorted(c.after)) << c.name;
        EXPECT_EQ(refusal_of(json::object{{"messages", messages}}), "") << c.name;
    }
}

// Returns what an agent sends after `turns` turns. Some turns contain several calls at once.
json::array replayed_items(std::mt19937& random, int turns) {
    json::array items;
    // Counts on over all turns, so no two calls of one replay share an id.
    int id = 0;
    for (int turn = 0; turn < turns; ++turn) {
        items.push_back(parsed(R"({"type":"message","role":"user","content":"go on"})"));
        // Gives 0 to 3 calls, so turns without tools occur as well.
        const int calls = random() % 4;
        for (int i = 0; i < calls; ++i) {
            // `id` itself stays put here, because the loop for the outputs counts through the same
            // numbers again. With `id` at 2 and two calls, both loops produce `c2` and `c3`.
            const std::string call_id = "c" + std::to_string(id + i);
            if (random() % 2)
                items.push_back(json::object{{"type", "function_call"},
                                             {"call_id", call_id},
                                             {"name", "create"},
                                             {"namespace", random() % 2 ? "goals" : "notes"},
                                             {"arguments", random() % 5 ? "{\"a\":1}" : "cut {"}});
            else
                items.push_back(json::object{{"type", "custom_tool_call"},
                                             {"call_id", call_id},
                                             {"name", "apply_patch"},
                                             {"input", "*** Begin Patch"}});
        }
        for (int i = 0; i < calls; ++i, ++id)
            items.push_back(json::object{{"type", "function_call_output"},
                                         {"call_id", "c" + std::to_string(id)},
                                         {"output", "done"}});
        // This item has no `type`, and neither has its content part, so the conversion must cope
        // with both.
        items.push_back(parsed(R"({"role":"assistant","content":[{"text":"well"}]})"));
    }
    return items;
}

TEST(ToolHistory, StrictUpstreamsTakeWhatClientsSendAgain) {
    // `create` exists in two namespaces, so the name alone does not identify the tool. The
    // `namespace` of each call has to decide.
    const auto tools = parsed(R"([{"type":"custom","name":"apply_patch"},
        {"type":"namespace","name":"goals","tools":[{"type":"function","name":"create"}]},
        {"type":"namespace","name":"notes","tools":[{"type":"function","name":"create"}]}])");
    // The standard fixes the output of mt19937 for a seed, so a failing round fails again in the
    // next run.
    std::mt19937 random(20260105);
    for (int round = 0; round < 500; ++round) {
        json::array items = replayed_items(random, 1 + random() % 6);
        // Every turn adds at least two items, so the modulus is never zero, and at least one item
        // remains.
        if (round % 3 == 0)  // the agent has dropped the oldest items
            items.erase(items.begin(), items.begin() + random() % items.size());
        if (round % 3 == 1)  // some items are lost, or lose their ids
            for (auto item = items.begin(); item != items.end();) {
                // Items without a `call_id`, such as messages, pass through this unchanged.
                if (random() % 8 == 0) item->get_object().erase("call_id");
                // Erasing invalidates the iterator, so the loop goes on with the one that erase
                // returns. About one item in four is lost.
                item = random() % 4 ? item + 1 : items.erase(item);
            }
        // Runs independently of the damage above, so all combinations occur: round 0 drops and
        // shuffles, round 3 only drops, and round 5 changes nothing. The handwritten shuffle also
        // depends on nothing but the seed, while std::shuffle may differ between libraries.
        if (round % 2 == 0)
            for (std::size_t i = items.size(); i > 1; --i)
                std::swap(items[i - 1], items[random() % i]);

        const json::value request{{"input", items},
                                  {"tools", tools},
                                  {"tool_choice", {{"type", "function"}, {"name", "apply_patch"}}}};
        const auto chat = responses_to_chat(request, "m", 100).body;
        ASSERT_EQ(refusal_of(chat), "") << request;
        for (const auto& message : chat.at("messages").get_array())
            if (const auto* calls = core::as_array(core::find(&message, "tool_calls")))
                for (const auto& call : *calls) {
                    const auto name = *core::as_text(core::find(&call, "function", "name"));
                    // A bare `create` would mean that the namespace was lost on the way.
                    ASSERT_TRUE(name == "apply_patch" || name == "goals__create" ||
                                name == "notes__create")
                        << name;
                }
    }
}

}  // namespace
}  // namespace ravo::protocol
