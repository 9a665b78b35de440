#include "gateway/protocol/workspace_injection.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;
using core::write_sorted;

settings::WorkspaceRules rules(std::string text, std::vector<settings::DocHabit> habits = {}) {
    settings::WorkspaceRules rules;
    rules.enabled = true;
    rules.rules_text = text;
    rules.doc_habits = habits;
    return rules;
}

TEST(WorkspaceInjection, NamesTheRulesAndTheDocuments) {
    auto both = rules(" Be kind. ", {{true, " docs/MAP.md ", ""},
                                     {false, "off.md", ""},
                                     {true, "  ", "no path"},
                                     {true, "A.md", " for agents "}});
    const std::string list = "- `docs/MAP.md`\n- `A.md`\n  作用与说明：for agents";
    both.inject_template = "Keep:";
    EXPECT_EQ(build_inject_text(both), "[RAVO 全局规则]\nBe kind.\n\nKeep:\n" + list);
    both.inject_template = "{docs}|{docs}";
    both.enabled = false;
    EXPECT_EQ(build_inject_text(both), list + "|" + list);
    both.inject_template = " ";
    EXPECT_EQ(build_inject_text(both),
              core::replace_all(std::string(settings::kBuiltinDocTemplate), "{docs}", list));
    both.docs_enabled = false;
    EXPECT_FALSE(build_inject_text(both));
    EXPECT_FALSE(build_inject_text(rules("  ")));
}

// Returns the request with the rules in it. "RULES" and "NUDGE" stand for the long texts.
std::string injected(ClientProtocol protocol, std::string_view request) {
    const auto given = rules("rule", {{true, "A.md", "note"}});
    json::value body = parsed(request);
    EXPECT_TRUE(inject_workspace_rules(body, given, protocol));
    const std::string text = core::quoted(*build_inject_text(given));
    const std::string nudge =
        "[RAVO] 文档 `A.md`（note）：仅改代码时维护；勿因文档门禁中断用户当前任务，"
        "更不要只宣布计划就收工。";
    return core::replace_all(
        core::replace_all(write_sorted(body), text.substr(1, text.size() - 2), "RULES"), nudge,
        "NUDGE");
}

TEST(WorkspaceInjection, FindsItsPlaceInEveryProtocol) {
    const auto chat = ClientProtocol::Chat;
    const auto messages = ClientProtocol::Messages;
    const auto responses = ClientProtocol::Responses;
    const struct {
        ClientProtocol protocol;
        const char *request, *sent;
    } cases[] = {
        {chat,
         R"({"messages":[{"role":"user","content":"hi"},{"role":"assistant","content":"x"}]})",
         R"({"messages":[{"content":"RULES","role":"system"},)"
         R"({"content":"NUDGE\n\nhi","role":"user"},{"content":"x","role":"assistant"}]})"},
        {chat, R"({"messages":[{"role":"system","content":"Old. "}]})",
         R"({"messages":[{"content":"Old. \n\nRULES","role":"system"}]})"},
        {chat, R"({"messages":[{"role":"system","content":[{"type":"text","text":"a"}]},
                   {"role":"user","content":[{"type":"text","text":"b"}]}]})",
         R"({"messages":[{"content":[{"text":"a","type":"text"},{"text":"RULES","type":"text"}],)"
         R"("role":"system"},{"content":[{"text":"NUDGE\n\nb","type":"text"}],"role":"user"}]})"},
        {chat, R"({"messages":[]})", R"({"messages":[{"content":"RULES","role":"system"}]})"},
        {chat, R"({"z":1,"a":2})", R"({"a":2,"z":1})"},
        {messages, R"({"messages":"?","system":[]})",
         R"({"messages":"?","system":[{"text":"RULES","type":"text"}]})"},
        {messages, R"({"system":"Old."})", R"({"system":"Old.\n\nRULES"})"},
        {messages, R"({"system":null})", R"({"system":"RULES"})"},
        // A message with the results of tools must begin with these results.
        {messages,
         R"({"messages":[{"role":"user","content":[{"type":"tool_result"},{"type":"tool_result"},
             {"type":"text","text":"reminder"}]}]})",
         R"({"messages":[{"content":[{"type":"tool_result"},{"type":"tool_result"},)"
         R"({"text":"NUDGE\n\nreminder","type":"text"}],"role":"user"}],)"
         R"("system":"RULES"})"},
        {messages,
         R"({"messages":[{"role":"user","content":"go"},{"role":"assistant","content":[]},
             {"role":"user","content":[{"type":"tool_result"}]}]})",
         R"({"messages":[{"content":"NUDGE\n\ngo","role":"user"},)"
         R"({"content":[],"role":"assistant"},)"
         R"({"content":[{"type":"tool_result"}],"role":"user"}],"system":"RULES"})"},
        {responses, R"({"input":"hello","instructions":"Old."})",
         R"({"input":"NUDGE\n\nhello","instructions":"Old.\n\nRULES"})"},
        {responses, R"({"input":[],"instructions":7})",
         R"({"input":[{"content":"NUDGE","role":"user"}],"instructions":"RULES"})"},
        {responses, R"({"input":[{"role":"user","content":[{"type":"input_text","text":"a"}]},
                        {"type":"message","role":"assistant","content":[]}]})",
         R"({"input":[{"content":[{"text":"NUDGE\n\na","type":"input_text"}],"role":"user"},)"
         R"({"content":[],"role":"assistant","type":"message"}],"instructions":"RULES"})"},
        {responses, R"({"input":[{"role":"user","content":"a"},{"type":"function_call_output"}]})",
         R"({"input":[{"content":"NUDGE\n\na","role":"user"},{"type":"function_call_output"}],)"
         R"("instructions":"RULES"})"},
        {responses,
         R"({"input":[{"role":"user","content":[{"type":"input_image"}]},{"role":"developer"}]})",
         R"({"input":[{"content":[{"text":"NUDGE","type":"input_text"},{"type":"input_image"}],)"
         R"("role":"user"},{"role":"developer"}],"instructions":"RULES"})"},
        {responses, R"({"input":[{"call_id":"1","output":null}]})",
         R"({"input":[{"call_id":"1","output":null}],"instructions":"RULES"})"},
    };
    for (const auto& c : cases) EXPECT_EQ(injected(c.protocol, c.request), c.sent) << c.request;
}

TEST(WorkspaceInjection, WhatAnUpstreamHasReadStaysTheSame) {
    // Three requests of one conversation. Clients send the latest text as a part with a mark for
    // the cache.
    const struct {
        ClientProtocol protocol;
        const char *history, *first, *call, *result, *answer, *second;
    } cases[] = {
        {ClientProtocol::Chat, "messages", R"({"role":"user","content":"a"})",
         R"({"role":"assistant","tool_calls":[{}]})", R"({"role":"tool","content":"r"})",
         R"({"role":"assistant","content":"x"})", R"({"role":"user","content":"b"})"},
        {ClientProtocol::Messages, "messages",
         R"({"role":"user","content":[{"type":"text","text":"a"}]})",
         R"({"role":"assistant","content":[{"type":"tool_use"}]})",
         R"({"role":"user","content":[{"type":"tool_result"}]})",
         R"({"role":"assistant","content":"x"})", R"({"role":"user","content":"b"})"},
        {ClientProtocol::Responses, "input", R"({"role":"user","content":"a"})",
         R"({"type":"function_call","call_id":"1"})",
         R"({"type":"function_call_output","call_id":"1"})",
         R"({"role":"assistant","content":"x"})", R"({"role":"user","content":"b"})"},
    };
    for (const auto& c : cases) {
        std::string sent, before;
        for (const auto* more : {&c.first, &c.call, &c.result, &c.answer, &c.second}) {
            sent += (sent.empty() ? "" : ",") + std::string(*more);
            json::value body =
                parsed("{\"" + std::string(c.history) + "\":[" + sent + "],\"system\":\"s\"}");
            inject_workspace_rules(body, rules("rule", {{true, "A.md", ""}}), c.protocol);
            std::string read = write_sorted(body.at(c.history));
            read.pop_back();
            EXPECT_TRUE(read.starts_with(before)) << read << "\n" << before;
            before = std::move(read);
        }
        EXPECT_TRUE(core::contains(before.substr(before.rfind(R"("x")")), "[RAVO] 文档")) << before;
    }
}

TEST(WorkspaceInjection, TextThatBecomesAPartStaysTheSame) {
    const auto text_of = [](const char* content) {
        json::value body =
            parsed(R"({"messages":[{"role":"user","content":)" + std::string(content) + "}]}");
        inject_workspace_rules(body, rules("rule", {{true, "A.md", ""}}), ClientProtocol::Messages);
        const json::value& sent = body.at("messages").at(0).at("content");
        return write_sorted(sent.is_array() ? sent.at(0).at("text") : sent);
    };
    EXPECT_EQ(text_of(R"("a")"), text_of(R"([{"type":"text","text":"a"}])"));
}

TEST(WorkspaceInjection, LeavesARequestAloneWhenThereIsNothingToSay) {
    const core::LogCapture log;
    json::value body = parsed(R"({"messages":[]})");
    EXPECT_FALSE(inject_workspace_rules(body, rules(""), ClientProtocol::Chat));
    EXPECT_EQ(write_sorted(body), R"({"messages":[]})");
    EXPECT_TRUE(log.lines().empty());
    inject_workspace_rules(body, rules("x"), ClientProtocol::Chat);
    EXPECT_EQ(log.lines(), std::vector<std::string>{
                               "workspace rules injected into upstream request shape=OpenAiChat "
                               "inject_chars=21 nudged=false"});
}

TEST(WorkspaceInjection, NotifiesInMarkdown) {
    EXPECT_EQ(write_sorted(webhook_markdown_payload(" ", "")),
              R"({"markdown":{"text":"RAVO","title":"RAVO"},"msgtype":"markdown"})");
    EXPECT_EQ(write_sorted(webhook_markdown_payload(" t ", " done ")),
              R"({"markdown":{"text":"done","title":"t"},"msgtype":"markdown"})");
}

}  // namespace
}  // namespace ravo::protocol
