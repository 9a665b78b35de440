#include "gateway/protocol/command_mode.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "gateway/protocol/responses_request.hpp"
#include "gateway/protocol/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

const std::string kNotice(kCommandModeNotice);

TEST(CommandMode, KnowsWhenAnUpstreamTakesNoTools) {
    for (const char* error :
         {"Tool_Choice is invalid", "tools: unsupported", "This model does not support tools",
          "\"tools\" are no longer supported", "该模型不支持工具调用",
          "\"auto\" tool choice requires --enable-auto-tool-choice"})
        EXPECT_TRUE(tools_unsupported_hint(error)) << error;
    for (const char* error : {"unsupported value", "tools are great", "不支持 Tools", "",
                              "Function call is missing a thought_signature in functionCall parts",
                              "Not the same number of function calls and responses"})
        EXPECT_FALSE(tools_unsupported_hint(error)) << error;
}

TEST(CommandMode, FindsCommandsAndLeavesTheRest) {
    const struct {
        const char *answer, *text;
        std::vector<const char*> commands;  // the arguments of the commands
    } cases[] = {
        {"just text", "just text", {}},
        {"a [[RAVO_CMD]]{\"name\":\" f \",\"arguments\":\"{ }\"}[[/RAVO_CMD]] b", "a  b", {"{ }"}},
        {"[[RAVO_CMD]]{\"command\":\"ls\"}[[/RAVO_CMD]][[RAVO_CMD]]7[[/RAVO_CMD]]",
         "",
         {R"({"command":"ls"})", "{}"}},
        {"run it\n```Bash\nls -la\n```\nthen\n```json\n{}\n```\n```\nx\n```\n```sh\n \n```",
         "run it\n\nthen\n```json\n{}\n```\n```\nx\n```",
         {R"({"command":"ls -la"})"}},
        // Marked commands win. A code block next to them is only shown, and a code block around
        // them is removed with them.
        {"```sh\n[[RAVO_CMD]]{\"command\":\"a\"}[[/RAVO_CMD]]\n```\n```sh\nb\n```",
         "```sh\nb\n```",
         {R"({"command":"a"})"}},
        {"a [[RAVO_CMD]]no json[[/RAVO_CMD]]\n```sh\nb\n```", "a", {R"({"command":"b"})"}},
        // A command without an end stays in the text, without its marker.
        {"a [[RAVO_CMD]]{\"command\":\"b\"}", "a {\"command\":\"b\"}", {}},
        {"a [[RAVO_CMD]] b [[RAVO_CMD]]{\"command\":\"c\"}[[/RAVO_CMD]] [[/RAVO_CMD]]",
         "a  b  [[/RAVO_CMD]]",
         {R"({"command":"c"})"}},
        {"```sh\nrm -rf", "```sh\nrm -rf", {}},
        {"```sh", "```sh", {}},
    };
    for (const auto& c : cases) {
        const auto output = materialize_command_mode_output(c.answer, "r", {});
        EXPECT_EQ(output.text, kNotice + (*c.text ? "\n" : "") + c.text);
        ASSERT_EQ(output.calls.size(), c.commands.size()) << c.answer;
        for (std::size_t i = 0; i < output.calls.size(); ++i) {
            EXPECT_EQ(output.calls[i].arguments, c.commands[i]);
            EXPECT_EQ(output.calls[i].id, "r_cmd_" + std::to_string(i));
        }
    }
    // Models copy the notice from their earlier answers.
    EXPECT_EQ(materialize_command_mode_output(kNotice + "\nso", "r", {}).text, kNotice + "\nso");
}

TEST(CommandMode, CommandsReachTheClientsOwnShellTool) {
    const struct {
        const char *tool, *name, *arguments;
    } cases[] = {
        {R"({"type":"function","name":"exec_command","parameters":{"properties":{"cmd":{"type":"string"}}}})",
         "exec_command", R"({"cmd":"ls"})"},
        {R"({"type":"function","name":"shell","parameters":{"properties":{"command":{"type":"array"}}}})",
         "shell", R"({"command":["bash","-lc","ls"]})"},
        {R"({"type":"namespace","name":"os","tools":[{"type":"function","name":"my_Shell_tool"}]})",
         "os__my_Shell_tool", R"({"command":"ls"})"},
        {R"({"type":"custom","name":"exec"})", "exec", R"({"input":"ls"})"},
        {R"({"type":"function","name":"read_file"})", "shell_command", R"({"command":"ls"})"},
    };
    for (const auto& c : cases) {
        const ChatToolMeta meta = declare_tools({c.tool});
        json::value chat = json::object();
        prepare_chat_body_for_command_mode(chat, meta);
        const std::string told(*core::as_text(&chat.at("messages").at(0).at("content")));
        const std::string name =
            R"({"name":")" + std::string(c.name) + R"(","arguments":{"command":)";
        EXPECT_TRUE(core::contains(told, "[[RAVO_CMD]]" + name + "\"你的命令\"}}[[/RAVO_CMD]]\n"))
            << told;
        for (const std::string& answer :
             {"[[RAVO_CMD]]" + name + "\"ls\"}}[[/RAVO_CMD]]", std::string("```sh\nls\n```")}) {
            const auto output = materialize_command_mode_output(answer, "r", meta);
            ASSERT_EQ(output.calls.size(), 1u);
            EXPECT_EQ(output.calls[0].name, c.name);
            EXPECT_EQ(output.calls[0].arguments, c.arguments);
        }
    }
}

TEST(CommandMode, ARequestSaysNothingOfToolsAnyMore) {
    auto request =
        responses_to_chat(parsed(R"({"instructions":"Be brief.","parallel_tool_calls":true,
        "tool_choice":"auto","tools":[{"type":"function","name":"exec_command"}],"input":["hi",
            {"type":"function_call","call_id":"a","name":"exec_command","arguments":"{\"cmd\":\"ls\"}"},
            {"type":"function_call_output","call_id":"a","output":"file"}]})"),
                          "m", {});
    EXPECT_NE(refusal_without_tools(request.body), "");
    prepare_chat_body_for_command_mode(request.body, request.tools);
    EXPECT_EQ(refusal_without_tools(request.body), "");

    const auto& messages = request.body.at("messages").get_array();
    EXPECT_TRUE(
        core::as_text(&messages[0].at("content"))->starts_with("Be brief.\n\n你当前运行在"));
    EXPECT_EQ(
        core::write_sorted(messages[2]),
        R"({"content":"[[RAVO_CMD]]{\"arguments\":{\"cmd\":\"ls\"},\"name\":\"exec_command\"}[[/RAVO_CMD]]","role":"assistant"})");
    EXPECT_EQ(core::write_sorted(messages[3]), R"({"content":"file","role":"user"})");

    json::value list = json::array();
    prepare_chat_body_for_command_mode(list, {});
    EXPECT_EQ(list, json::array());
}

}  // namespace
}  // namespace ravo::protocol
