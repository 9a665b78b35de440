#include "gateway/protocol/chat_request.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ChatRequest, BecomesAMessagesRequest) {
    const struct {
        const char* name;
        const char* chat;
        const char* messages;  // without the default `max_tokens`
    } cases[] = {
        {"settings",
         R"({"model":"m","stream":true,"stream_options":{"include_usage":true},"temperature":1.5,
             "top_p":0.5,"stop":"end","max_completion_tokens":9,"messages":[]})",
         R"({"model":"m","stream":true,"temperature":1,"top_p":0.5,"stop_sequences":["end"],
             "max_tokens":9,"messages":[]})"},
        {"the form of the answer",
         R"({"messages":[],"response_format":{"type":"json_schema",
             "json_schema":{"name":"n","strict":true,"schema":{"x":1}}}})",
         R"({"messages":[],"output_config":{"format":{"type":"json_schema","schema":{"x":1}}}})"},
        {"a form that only Chat knows",
         R"({"messages":[],"response_format":{"type":"json_object"}})", R"({"messages":[]})"},
        {"what the system says stands apart",
         R"({"messages":[{"role":"system","content":"a"},
             {"role":"developer","content":[{"type":"text","text":"b"}]},
             {"role":"user","content":"hi"}]})",
         R"({"system":[{"type":"text","text":"a\n\nb"}],
             "messages":[{"role":"user","content":[{"type":"text","text":"hi"}]}]})"},
        {"what it says later stays in its place, so that the cache holds",
         R"({"messages":[{"role":"system","content":"a"},{"role":"user","content":"hi"},
             {"role":"assistant","content":"hello"},{"role":"developer","content":"b"},
             {"role":"user","content":"go"}]})",
         R"({"system":[{"type":"text","text":"a"}],
             "messages":[{"role":"user","content":[{"type":"text","text":"hi"}]},
               {"role":"assistant","content":[{"type":"text","text":"hello"}]},
               {"role":"user","content":[{"type":"text","text":"b"},{"type":"text","text":"go"}]}]})"},
        {"pictures",
         R"({"messages":[{"role":"user","content":[{"type":"text","text":"look"},
             {"type":"image_url","image_url":{"url":"data:image/png;base64,AAA="}},
             {"type":"image_url","image_url":{"url":"https://a.example/b.png"}},
             {"type":"file","file":{"file_data":"data:application/pdf;base64,AAA="}}]}]})",
         R"({"messages":[{"role":"user","content":[{"type":"text","text":"look"},
             {"type":"image","source":{"type":"base64","media_type":"image/png","data":"AAA="}},
             {"type":"image","source":{"type":"url","url":"https://a.example/b.png"}},
             {"type":"document","source":{"type":"base64","media_type":"application/pdf","data":"AAA="}}]}]})"},
        {"calls and their results",
         R"({"messages":[{"role":"user","content":"go"},
             {"role":"assistant","content":null,"reasoning_content":"hm","tool_calls":[
               {"id":"f.a:0","type":"function","function":{"name":"f","arguments":"{\"x\":1}"}},
               {"id":"b","type":"function","function":{"name":"g","arguments":""}}]},
             {"role":"tool","tool_call_id":"f.a:0","content":"1"},
             {"role":"tool","tool_call_id":"b","content":""},
             {"role":"user","content":"and now?"},
             {"role":"assistant","content":"done","reasoning_content":"of no use any more"}]})",
         R"({"messages":[{"role":"user","content":[{"type":"text","text":"go"}]},
             {"role":"assistant","content":[{"type":"thinking","thinking":"hm","signature":""},
               {"type":"tool_use","id":"f_a_0","name":"f","input":{"x":1}},
               {"type":"tool_use","id":"b","name":"g","input":{}}]},
             {"role":"user","content":[
               {"type":"tool_result","tool_use_id":"f_a_0","content":[{"type":"text","text":"1"}]},
               {"type":"tool_result","tool_use_id":"b","content":[]},
               {"type":"text","text":"and now?"}]},
             {"role":"assistant","content":[{"type":"text","text":"done"}]}]})"},
        {"tools",
         R"({"messages":[],"tools":[{"type":"function","function":{"name":"f","description":"d",
             "parameters":{"properties":{}}}},{"type":"function","function":{"name":"g"}}],
             "tool_choice":"required","parallel_tool_calls":false})",
         R"({"messages":[],"tools":[{"name":"f","description":"d",
             "input_schema":{"type":"object","properties":{}}},
             {"name":"g","input_schema":{"type":"object"}}],
             "tool_choice":{"type":"any","disable_parallel_tool_use":true}})"},
        {"one tool is demanded",
         R"({"messages":[],"tools":[{"function":{"name":"f"}}],
             "tool_choice":{"type":"function","function":{"name":"f"}}})",
         R"({"messages":[],"tools":[{"name":"f","input_schema":{"type":"object"}}],
             "tool_choice":{"type":"tool","name":"f"}})"},
        {"the user begins, and no message is empty",
         R"({"messages":[{"role":"assistant","content":"hello"},{"role":"user","content":" "}]})",
         R"({"messages":[{"role":"user","content":[{"type":"text","text":"…"}]},
             {"role":"assistant","content":[{"type":"text","text":"hello"}]}]})"},
    };
    const Dialect without_marks{.thoughts = Dialect::Thoughts::WithCalls,
                                .unknown = {"cache_control"}};
    for (const auto& c : cases) {
        json::value expected = parsed(c.messages);
        expected.get_object().emplace("max_tokens", 32'000);
        EXPECT_EQ(core::write_sorted(chat_to_messages(parsed(c.chat), without_marks)),
                  core::write_sorted(expected))
            << c.name;
    }
    EXPECT_EQ(core::write_sorted(chat_to_messages(
                  parsed(R"({"messages":[{"role":"user","content":"go"},{"role":"assistant",
                      "reasoning_content":"hm","tool_calls":[{"id":"a","function":{"name":"f"}}]}]})"),
                  {.unknown = {"cache_control"}})),
              R"({"max_tokens":32000,"messages":[{"content":[{"text":"go","type":"text"}],)"
              R"("role":"user"},{"content":[{"id":"a","input":{},"name":"f","type":"tool_use"}],)"
              R"("role":"assistant"}]})");
}

TEST(ChatRequest, MarksWhatTheUpstreamMayKeep) {
    std::string messages = R"({"role":"system","content":"rules"},{"role":"user","content":"one"})";
    const auto marked = [&] {
        std::vector<std::string> texts;
        const json::value request =
            chat_to_messages(parsed(R"({"messages":[)" + messages + "]}"), {});
        const auto look = [&](const json::value& blocks) {
            for (const auto& block : blocks.get_array())
                if (core::as_text(core::find(&block, "cache_control", "type")) == "ephemeral")
                    texts.emplace_back(
                        core::as_text(core::find(&block, "text")).value_or("a result"));
        };
        look(request.at("system"));
        for (const auto& turn : request.at("messages").get_array()) look(turn.at("content"));
        return core::join(texts, ", ");
    };
    EXPECT_EQ(marked(), "rules, one");
    messages += R"(,{"role":"assistant","tool_calls":[{"id":"a","function":{"name":"f"}}]},
        {"role":"tool","tool_call_id":"a","content":"1"})";
    EXPECT_EQ(marked(), "rules, one, a result");
    messages += R"(,{"role":"assistant","content":"done"},{"role":"user","content":"two"})";
    EXPECT_EQ(marked(), "rules, a result, two");
}

}  // namespace
}  // namespace ravo::protocol
