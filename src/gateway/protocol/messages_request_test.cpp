#include "gateway/protocol/messages_request.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "gateway/protocol/messages_answer.hpp"
#include "gateway/protocol/messages_stream.hpp"
#include "gateway/protocol/testing.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;
using core::parsed;
using testing::HasSubstr;

std::string as_chat(std::string_view body, std::optional<std::uint64_t> limit = std::nullopt) {
    return core::write_sorted(messages_to_chat(parsed(body), "m", limit));
}

TEST(MessagesRequest, BecomesAChatBodyWithSortedMembers) {
    EXPECT_EQ(
        as_chat(R"({"model":"x","max_tokens":100,"messages":[{"role":"user","content":"hi"}]})"),
        R"({"max_tokens":100,"messages":[{"content":"hi","role":"user"}],"model":"m","stream":false})");
    EXPECT_EQ(as_chat("[]", 7), R"({"max_tokens":7,"messages":[],"model":"m","stream":false})");
}

TEST(MessagesRequest, KeepsTheSettingsThatChatKnows) {
    const struct {
        const char* name;
        const char* body;
        std::optional<std::uint64_t> default_limit;
        const char* expected;  // all members except messages, model and stream
    } cases[] = {
        {"streaming asks for the usage",
         R"({"stream":true})",
         {},
         R"({"stream":true,"stream_options":{"include_usage":true}})"},
        {"only true streams", R"({"stream":"true"})", {}, "{}"},
        {"a null limit falls back to the default",
         R"({"max_tokens":null,"max_tokens_to_sample":5})", 9, R"({"max_tokens":9})"},
        {"the old name of the limit", R"({"max_tokens_to_sample":5})", 9, R"({"max_tokens":5})"},
        {"no limit at all", "{}", {}, "{}"},
        {"sampling",
         R"({"temperature":0.7,"top_p":null,"stop_sequences":["a"],"thinking":{},"metadata":{}})",
         {},
         R"({"temperature":0.7,"stop":["a"]})"},
        {"tools",
         R"({"tools":[{"name":"a","description":"d","input_schema":{"x":1},"cache_control":{}},
                      {"name":"b"},{"type":"t"}],"tool_choice":{"type":"any"}})",
         {},
         R"({"tools":[
              {"type":"function","function":{"name":"a","description":"d","parameters":{"x":1}}},
              {"type":"function","function":{"name":"b","description":"","parameters":{"type":"object","properties":{}}}}],
             "tool_choice":"required"})"},
        {"tools that only the vendor could run",
         R"({"tools":[{"type":"web_search_20250305","name":"web_search","max_uses":8},
                      {"type":"bash_20250124","name":"bash"},
                      {"type":"custom","name":"a","input_schema":{"x":1}}],
             "tool_choice":{"type":"tool","name":"web_search"}})",
         {},
         R"({"tools":[
              {"type":"function","function":{"name":"bash","description":"","parameters":{"type":"object","properties":{}}}},
              {"type":"function","function":{"name":"a","description":"","parameters":{"x":1}}}]})"},
        {"the form of the answer",
         R"({"output_config":{"effort":"low","format":{"type":"json_schema","schema":{"x":1}}}})",
         {},
         R"({"response_format":{"type":"json_schema","json_schema":{"name":"answer","schema":{"x":1}}}})"},
        {"no empty list of tools",
         R"({"tools":[{"type":"t"}],"tool_choice":{"type":"auto"}})",
         {},
         "{}"},
        {"null tools stay", R"({"tools":null})", {}, R"({"tools":null})"},
        {"a tool is demanded",
         R"({"tool_choice":{"type":"tool","name":"a","disable_parallel_tool_use":true}})",
         {},
         R"({"tool_choice":{"type":"function","function":{"name":"a"}}})"},
        {"one tool at a time",
         R"({"tools":[{"name":"a","input_schema":{"x":1}}],
             "tool_choice":{"type":"auto","disable_parallel_tool_use":true}})",
         {},
         R"({"tools":[
              {"type":"function","function":{"name":"a","description":"","parameters":{"x":1}}}],
             "tool_choice":"auto","parallel_tool_calls":false})"},
        {"an unknown choice stays",
         R"({"tool_choice":{"type":"x","y":1}})",
         {},
         R"({"tool_choice":{"type":"x","y":1}})"},
        {"a choice as text", R"({"tool_choice":"any"})", {}, R"({"tool_choice":"required"})"},
    };
    for (const auto& c : cases) {
        json::value expected = parsed(R"({"messages":[],"model":"m","stream":false})");
        const json::value more = parsed(c.expected);
        for (const auto& member : more.get_object())
            expected.get_object()[member.key()] = member.value();
        EXPECT_EQ(parsed(as_chat(c.body, c.default_limit)), expected) << c.name;
    }
}

TEST(MessagesRequest, AReplayedConversationSuitsStrictUpstreams) {
    EXPECT_EQ(refusal_of(parsed(as_chat(R"({
        "system":[{"type":"text","text":"s","cache_control":{"type":"ephemeral"}}],
        "tools":[{"name":"read","input_schema":{"type":"object"}},{"type":"web_search_1"}],
        "tool_choice":{"type":"tool","name":"read"},
        "messages":[
          {"role":"user","content":[{"type":"text","text":"hi"}]},
          {"role":"assistant","content":[
            {"type":"thinking","thinking":"hm","signature":""},
            {"type":"tool_use","id":"a","name":"read","input":{"path":"x"}},
            {"type":"tool_use","id":"b","name":"read","input":{}}]},
          {"role":"user","content":[
            {"type":"tool_result","tool_use_id":"b","content":"1"},
            {"type":"tool_result","tool_use_id":"a","is_error":true},
            {"type":"text","text":"a reminder"}]},
          {"role":"assistant","content":[{"type":"tool_use","id":"c","name":"read"}]},
          {"role":"user","content":[{"type":"tool_result","tool_use_id":"c"}]}]})"))),
              "");
}

TEST(MessagesRequest, ThoughtsBesideCallsMayStayThoughts) {
    const auto request = parsed(R"({"messages":[
        {"role":"assistant","content":[{"type":"thinking","thinking":"hm"},
          {"type":"text","text":"a"},{"type":"tool_use","id":"c","name":"f"}]},
        {"role":"assistant","content":[{"type":"thinking","thinking":"so"}]}]})");
    const auto chat = messages_to_chat(request, "m", std::nullopt, true);
    EXPECT_EQ(core::write_sorted(chat.at("messages")),
              R"([{"content":"a","reasoning_content":"hm","role":"assistant","tool_calls":)"
              R"([{"function":{"arguments":"{}","name":"f"},"id":"c","type":"function"}]},)"
              R"({"content":"[thinking]\nso","role":"assistant"}])");
}

TEST(MessagesRequest, LongNamesOfToolsAreShortUpstreamAndComeBack) {
    const std::string name = "mcp__plugin_calendar_calendar__" + std::string(40, 'x');
    const std::string tool = R"({"name":")" + name + "\"";
    const auto request = parsed(R"({"tools":[)" + tool + R"(},{"name":"run"}],"tool_choice":)" +
                                tool + R"(,"type":"tool"},"messages":[{"role":"assistant",)" +
                                R"("content":[)" + tool + R"(,"type":"tool_use"}]}]})");
    const auto chat = messages_to_chat(request, "m", std::nullopt);
    const std::string sent(*as_text(find(&chat.at("tools").at(0), "function", "name")));
    EXPECT_EQ(sent.size(), 64u);
    EXPECT_EQ(as_text(find(&chat.at("tool_choice"), "function", "name")), sent);
    const auto& call = chat.at("messages").at(0).at("tool_calls").at(0);
    EXPECT_EQ(as_text(find(&call, "function", "name")), sent);

    const auto tools = messages_tools(request);
    const std::string calls = R"({"tool_calls":[{"function":{"name":")" + sent + R"("}}]},)" +
                              R"("finish_reason":"tool_calls"}]})";
    const auto whole = chat_json_to_messages_body(R"({"choices":[{"message":)" + calls, "m", tools);
    EXPECT_THAT(*whole, HasSubstr(name));
    MessagesStream stream("m", tools);
    EXPECT_THAT(stream.feed(R"(data: {"choices":[{"delta":)" + calls + "\n"), HasSubstr(name));
}

TEST(MessagesRequest, ACallHasAnIdThatTheConversationDoesNotHaveYet) {
    const auto tools = messages_tools(parsed(R"({"messages":[
        {"role":"user","content":"hi"},
        {"role":"assistant","content":[{"type":"tool_use","id":"call_0"},{"type":"tool_use","id":"tool_0"}]},
        {"role":"assistant","content":[{"type":"tool_use","id":"call_0_1"}]}]})"));
    const struct {
        const char *given, *streamed, *whole;
    } cases[] = {{"call_0", "call_0_2", "call_0_2"},
                 {"call_1", "call_1", "call_1"},
                 {"", "tool_0_1", "tool"}};
    const auto has_id = [](const char* id) {
        return HasSubstr(R"("id":")" + std::string(id) + "\"");
    };
    for (const auto& c : cases) {
        const std::string calls = R"({"tool_calls":[{"id":")" + std::string(c.given) +
                                  R"(","function":{"name":"f"}}]}}]})";
        MessagesStream stream("m", tools);
        EXPECT_THAT(stream.feed(R"(data: {"choices":[{"delta":)" + calls + "\n"),
                    has_id(c.streamed));
        const auto whole =
            chat_json_to_messages_body(R"({"choices":[{"message":)" + calls, "m", tools);
        EXPECT_THAT(*whole, has_id(c.whole));
    }
}

TEST(MessagesRequest, BlocksBecomeMessages) {
    const struct {
        const char* name;
        const char* body;
        const char* messages;
    } cases[] = {
        {"a system of blocks is one message",
         R"({"system":[{"type":"text","text":"a"},{"type":"text","text":"b"}]})",
         R"([{"role":"system","content":"a\nb"}])"},
        {"an empty system is none", R"({"system":""})", "[]"},
        {"contents that say nothing",
         R"({"messages":[{"role":"user"},{"content":null},{"content":7},{"content":""}]})",
         R"([{"role":"user","content":""}])"},
        {"thoughts, text and calls of the assistant",
         R"({"messages":[{"role":"assistant","content":[
              {"type":"thinking","thinking":"hm","signature":"s"},{"type":"text","text":"ok"},
              {"type":"tool_use","id":"c1","name":"run","input":{"b":1,"a":[2]}},{"type":"tool_use"}]}]})",
         R"([{"role":"assistant","content":"[thinking]\nhm\nok","tool_calls":[
              {"id":"c1","type":"function","function":{"name":"run","arguments":"{\"b\":1,\"a\":[2]}"}},
              {"id":"tool","type":"function","function":{"name":"tool","arguments":"{}"}}]}])"},
        {"calls alone have no content",
         R"({"messages":[{"role":"assistant","content":[{"type":"tool_use","id":"c","name":"n","input":{}}]},
                         {"role":"assistant","content":[{"type":"redacted_thinking"}]}]})",
         R"([{"role":"assistant","content":null,"tool_calls":[
              {"id":"c","type":"function","function":{"name":"n","arguments":"{}"}}]}])"},
        {"results come before the text of the same message",
         R"({"messages":[{"role":"user","content":[
              {"type":"text","text":"and"},
              {"type":"tool_result","tool_use_id":"c1","content":[{"type":"text","text":"r"},{"type":"x"}]},
              {"type":"tool_result","tool_use_id":"c2","is_error":true},
              {"type":"text","text":"go on"}]}]})",
         R"([{"role":"tool","tool_call_id":"c1","content":"r"},{"role":"tool","tool_call_id":"c2","content":""},
             {"role":"user","content":"and\ngo on"}])"},
        {"tools that a search has found",
         R"({"messages":[{"role":"user","content":[{"type":"tool_result","tool_use_id":"s","content":[
              {"type":"tool_reference","tool_name":"WebFetch"},{"type":"tool_reference","tool_name":"Edit"}]}]}]})",
         R"([{"role":"tool","tool_call_id":"s","content":"Loaded tool: WebFetch\nLoaded tool: Edit"}])"},
        {"a result without a text is not shown as an empty one",
         R"({"messages":[{"role":"user","content":[
              {"type":"tool_result","tool_use_id":"a","content":[{"type":"chart"}]},
              {"type":"tool_result","tool_use_id":"b","content":[{"type":"text","text":""}]}]}]})",
         R"([{"role":"tool","tool_call_id":"a","content":"[chart]"},{"role":"tool","tool_call_id":"b","content":""}])"},
        {"images",
         R"({"messages":[{"role":"user","content":[
              {"type":"image","source":{"type":"base64","media_type":"image/png","data":"QQ=="}},
              {"type":"text","text":"look"},
              {"type":"image","source":{"type":"base64","data":"QQ=="}},
              {"type":"image","source":{"type":"url","url":"http://a/b"}}]}]})",
         R"([{"role":"user","content":[{"type":"text","text":"look"},
              {"type":"image_url","image_url":{"url":"data:image/png;base64,QQ=="}},
              {"type":"text","text":"[image not shown to this model]"},
              {"type":"image_url","image_url":{"url":"http://a/b"}}]}])"},
        {"pictures and documents that a tool shows",
         R"({"messages":[{"role":"user","content":[{"type":"tool_result","tool_use_id":"a","content":[
              {"type":"text","text":"r"},{"type":"image","source":{"type":"url","url":"http://a/b"}},
              {"type":"document","source":{"type":"text","media_type":"text/plain","data":"words"}},
              {"type":"document","title":"t","source":
                {"type":"base64","media_type":"application/pdf","data":"QQ=="}}]}]}]})",
         R"([{"role":"tool","tool_call_id":"a","content":[{"type":"text","text":"r"},
              {"type":"image_url","image_url":{"url":"http://a/b"}},{"type":"text","text":"words"},
              {"type":"file","file":{"filename":"t","file_data":"data:application/pdf;base64,QQ=="}}]}])"},
        {"other roles keep their text",
         R"({"messages":[{"role":"system","content":[{"type":"text","text":"a"},{"type":"x","text":"b"}]}]})",
         R"([{"role":"system","content":"a"}])"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parsed(as_chat(c.body)).at("messages"), parsed(c.messages)) << c.name;
}

}  // namespace
}  // namespace ravo::protocol
