#include "cli/commands.hpp"

#include <gmock/gmock.h>

#include "core/text.hpp"

using namespace ravo;
using namespace ravo::cli;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

using Words = std::vector<std::string_view>;

Arguments arguments(const Words& words) {
    const auto asked = read_command_line("ravo-cli", words);
    if (const auto* reply = std::get_if<Reply>(&asked)) ADD_FAILURE() << reply->text;
    return std::get<Call>(asked).arguments;
}

Reply reply(const Words& words, std::string_view program_name = "ravo-cli") {
    return std::get<Reply>(read_command_line(program_name, words));
}

TEST(CommandLine, FindsTheArgumentsOfTheCommand) {
    const auto send = arguments({"me", "send", "hello"});
    EXPECT_EQ(send.text("MESSAGE"), "hello");
    EXPECT_FALSE(send.has("auto-write"));
    EXPECT_EQ(send.text("lang"), "zh");
    EXPECT_EQ(send.text("project"), std::nullopt);

    const auto other =
        arguments({"me", "send", "--lang=", "--project", "a b", "--auto-write", "--", "--help"});
    EXPECT_EQ(other.text("MESSAGE"), "--help");
    EXPECT_TRUE(other.has("auto-write"));
    EXPECT_EQ(other.text("lang"), "");
    EXPECT_EQ(other.text("project"), "a b");

    const auto serve = arguments({"serve", "--port", "0", "--webui-port=65535", "--host", "-"});
    EXPECT_EQ(serve.port("port"), 0);
    EXPECT_EQ(serve.port("webui-port"), 65535);
    EXPECT_EQ(serve.text("host"), "-");
    EXPECT_EQ(arguments({"skill", "mount", "x"}).text("target"), "both");
    EXPECT_EQ(arguments({"init", "--api-key==a=b"}).text("api-key"), "=a=b");
}

TEST(CommandLine, ComplainsAboutWhatDoesNotFit) {
    const struct {
        Words words;
        const char* complaint;
        const char* usage;
    } cases[] = {
        {{"stauts"}, "unrecognized subcommand 'stauts'", "ravo-cli <COMMAND>"},
        {{"--port", "1", "serve"}, "unexpected argument '--port'", "ravo-cli <COMMAND>"},
        {{"status", "--version"}, "unexpected argument '--version'", "ravo-cli status"},
        {{"status", "now"}, "unexpected argument 'now'", "ravo-cli status"},
        {{"serve", "-port", "1"}, "unexpected argument '-port'", "ravo-cli serve [OPTIONS]"},
        {{"env", "apply"}, "'<PROFILE>' is missing", "ravo-cli env apply [OPTIONS] <PROFILE>"},
        {{"me", "run", "echo", "hi"}, "unexpected argument 'hi'", "me run [OPTIONS] <COMMAND>"},
        {{"me", "run", "-x"}, "unexpected argument '-x'", "me run [OPTIONS] <COMMAND>"},
        {{"serve", "--port"}, "'--port <PORT>' needs a value", "serve [OPTIONS]"},
        {{"serve", "--port", "--lan"}, "'--port <PORT>' needs a value", "serve [OPTIONS]"},
        {{"serve", "--port", "1", "--port=1"}, "'--port <PORT>' is given twice", "serve"},
        {{"serve", "--lan", "--lan"}, "'--lan' is given twice", "serve [OPTIONS]"},
        {{"serve", "--lan=true"}, "'--lan' takes no value", "serve [OPTIONS]"},
        {{"serve", "--port", "65536"}, "not a number from 0 to 65535", "serve [OPTIONS]"},
        {{"serve", "--port=-1"}, "not a number from 0 to 65535", "serve [OPTIONS]"},
        {{"serve", "--port", "0x10"}, "invalid value '0x10' for '--port <PORT>'", "serve"},
        {{"serve", "--port="}, "not a number from 0 to 65535", "serve [OPTIONS]"},
        {{"skill", "search", "\xff"}, "invalid value '\xEF\xBF\xBD'", "skill search <KEYWORD>"},
        {{"help", "env", "nope"}, "unrecognized subcommand 'nope'", "ravo-cli env <COMMAND>"},
    };
    for (const auto& c : cases) {
        const Reply answer = reply(c.words);
        EXPECT_FALSE(answer.asked_for);
        EXPECT_THAT(answer.text, AllOf(StartsWith("error: "), HasSubstr(c.complaint)));
        EXPECT_THAT(answer.text, AllOf(HasSubstr("Usage: ravo-cli"), HasSubstr(c.usage)));
    }
}

TEST(CommandLine, ExplainsEveryLevel) {
    EXPECT_EQ(reply({"env", "install", "--help"}, "gate").text,
              "Usage: gate env install [OPTIONS]\n"
              "\n"
              "Options:\n"
              "      --start-gateway  网关未运行时自动在后台启动 ravo-cli serve\n"
              "  -h, --help           Print help\n");
    const std::string root = reply({"--help"}).text;
    std::size_t last = 0;
    for (const char* name :
         {"RAVO gateway CLI", "ravo-cli <COMMAND>", "\n  init\n", "\n  status\n", "\n  serve\n",
          "\n  webui   管理", "\n  test\n", "\n  me      小ra", "\n  env\n", "\n  skill\n",
          "\n  team ", "\n  help ", "-V, --version"}) {
        const auto found = root.find(name, last);
        ASSERT_NE(found, std::string::npos) << name;
        last = found;
    }
    EXPECT_EQ(reply({"help"}).text, root);
    EXPECT_EQ(reply({}).text, root);
    EXPECT_FALSE(reply({}).asked_for);
    EXPECT_TRUE(reply({"help"}).asked_for);

    const std::string mount = reply({"skill", "mount", "-h"}).text;
    EXPECT_EQ(reply({"help", "skill", "mount"}).text, mount);
    EXPECT_EQ(reply({"skill", "help", "mount"}).text, mount);
    EXPECT_THAT(mount, HasSubstr("--target <TARGET>  [default: both]\n"));
    EXPECT_EQ(reply({"-V"}).text, "ravo-cli 1.2.4\n");
}

}  // namespace
