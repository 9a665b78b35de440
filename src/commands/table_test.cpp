#include "commands/table.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::commands;
using core::parsed;

namespace {

struct Note {
    std::string text;
    std::optional<std::uint16_t> port;

    static constexpr std::string_view record_name = "Note";
    static constexpr auto fields = core::Fields{
        core::required("text", &Note::text),
        core::optional("port", &Note::port),
    };
};

net::Task<core::Result<Note>> keep(app::AppRuntime&, Note note, std::string profile_id,
                                   std::optional<bool> loud) {
    co_await net::sleep(std::chrono::nanoseconds(0));
    if (note.text.empty()) co_return core::Error{"an empty note", "its cause"};
    note.text += " for " + profile_id + (loud.value_or(false) ? "!" : "");
    co_return note;
}
core::Result<void> say(windowing::Shell& shell, std::string text) {
    shell.emit("ravo://said", json::value(text));
    return {};
}
int length(app::AppRuntime&, const std::string& text) {
    if (text.empty()) throw std::runtime_error("no text");
    return static_cast<int>(text.size());
}

constexpr Command kKeep = command<keep>("keep", "input", "profileId", "loud");
constexpr Command kSay = command<say>("say", "text");
constexpr Command kLength = command<length>("length", alone("text"));

struct Pages : windowing::Shell {
    void emit(std::string_view event, json::value payload) override {
        events.push_back(std::string(event) + " " + core::write_compact(payload));
    }
    std::vector<std::string> events;
};

struct CommandsTest : testing::Test {
    std::string call(const Command& command, const Arguments& arguments) {
        const auto answer = runtime.wait(invoke(command, {runtime, pages}, arguments));
        return answer ? core::write_compact(*answer) : "failed: " + answer.error().message;
    }
    std::string window(const Command& command, std::string_view given) {
        const json::value value = parsed(given);
        return call(command, WindowArguments(command.name, value));
    }
    std::string console(const Command& command, std::string_view given) {
        const json::value value = parsed(given);
        return call(command, ConsoleArguments(value));
    }

    const core::TempDir home{core::memory_folder()};
    Pages pages;
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                settings::FreeRoutes(core::Environment())),
        takeover::User{home.path(), {{"SHELL", "/bin/bash"}}}};
};

}  // namespace

TEST_F(CommandsTest, EachSurfaceNamesArgumentsInItsOwnWay) {
    const struct {
        const Command& command;
        const char *given, *window, *console;
    } cases[] = {
        {kKeep, R"({"input":{"text":"a"},"profileId":"x","loud":true})",
         R"({"text":"a for x!","port":null})", R"({"text":"a for x!","port":null})"},
        {kKeep, R"({"input":{"text":"a"},"profile_id":"x","loud":null})",
         "failed: invalid args `profileId` for command `keep`: "
         "command keep missing required key profileId",
         R"({"text":"a for x","port":null})"},
        {kKeep, R"({"input":{"port":"8"},"profileId":7})",
         "failed: invalid args `input` for command `keep`: "
         "invalid type: string \"8\", expected u16",
         "failed: 参数格式错误: invalid type: string \"8\", expected u16"},
        {kKeep, R"({"input":{"text":""}})",
         "failed: invalid args `profileId` for command `keep`: "
         "command keep missing required key profileId",
         "failed: 缺少参数: profileId/profile_id"},
        {kKeep, R"({"input":{"text":""},"profileId":""})", "failed: an empty note",
         "failed: an empty note"},
        {kLength, R"("four")",
         "failed: invalid args `text` for command `length`: "
         "command length missing required key text",
         "4"},
        {kLength, R"({"arg":"x","value":"yy"})",
         "failed: invalid args `text` for command `length`: "
         "command length missing required key text",
         "1"},
        {kLength, R"({"text":""})", "failed: no text", "failed: no text"},
        {kLength, R"({"text":"four","more":1})", "4", "4"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(window(c.command, c.given), c.window) << c.given;
        EXPECT_EQ(console(c.command, c.given), c.console) << c.given;
    }
}

TEST_F(CommandsTest, AnOperationReachesThePages) {
    EXPECT_EQ(window(kSay, R"({"text":"hi"})"), "null");
    EXPECT_THAT(pages.events, testing::ElementsAre(R"(ravo://said "hi")"));
}

TEST_F(CommandsTest, NamesAreUniqueOnEachSurface) {
    for (const bool in_console : {false, true}) {
        std::vector<std::string_view> names;
        for (const Command* command : all_commands())
            if (in_console ? command->in_console : command->in_window)
                names.push_back(command->name);
        std::ranges::sort(names);
        EXPECT_EQ(std::ranges::adjacent_find(names), names.end());
    }
    EXPECT_FALSE(find_window_command("get_Config"));
    EXPECT_FALSE(find_console_command("set_failover "));
}

TEST_F(CommandsTest, SettingsAreReadAndChanged) {
    const Command& set_failover = *find_window_command("set_failover");
    EXPECT_EQ(window(set_failover, R"({"enabled":false})"), "null");
    EXPECT_FALSE(runtime.config_store->config()->failover_enabled);
    const json::value config = parsed(window(*find_window_command("get_config"), "null"));
    EXPECT_EQ(config.at("failover_enabled"), json::value(false));
}
