#include <gmock/gmock.h>

#include <atomic>

#include "commands/table.hpp"
#include "core/testing.hpp"
#include "core/text.hpp"
#include "gateway/testing.hpp"

using namespace ravo;
using namespace ravo::commands;
using testing::HasSubstr;

namespace {

struct Pages : windows::Shell {
    void emit(std::string_view event, json::value payload) override {
        events.write([&](auto& events) {
            events.push_back(std::string(event) + " " + core::write_compact(payload));
        });
    }
    core::Guarded<std::vector<std::string>> events;
};

// The assistant as pages drive it, with a model that answers when it is let go.
class AssistantCommands : public testing::Test {
protected:
    AssistantCommands() {
        model.answers([this](const net::ScriptedUpstream::Request&) {
            ++calls;
            net::eventually([this] { return !held; });
            return net::Answer::events(
                {"data: {\"choices\":[{\"delta\":{\"content\":\"" + reply.copy() + "\"}}]}\n\n",
                 "data: [DONE]\n\n"});
        });
    }
    ~AssistantCommands() override { held = false; }

    settings::AppConfig config() const {
        settings::AppConfig config;
        config.port = net::ClosedPort().port();
        config.port_fallback_enabled = false;
        config.providers = {gateway::provider_at("p", model.url("/v1"))};
        return config;
    }
    net::Task<Answer> task(std::string name, std::string given) {
        const json::value value = core::parsed(given);
        const Command* command = find_window_command(name);
        const WindowArguments arguments(name, value);
        co_return co_await invoke(*command, {runtime, pages}, arguments);
    }
    // The texts of the chat, what waits, or what is wrong.
    static std::string shown(const Answer& answer) {
        if (!answer) return answer.error().message;
        const auto* messages = core::as_array(core::find(&*answer, "messages"));
        if (!messages) return core::write_compact(*answer);
        std::string text;
        for (const auto& message : *messages)
            text.append(*core::as_text(core::find(&message, "content"))) += "|";
        const json::value* pending = core::find(&*answer, "pending", "command");
        return text + std::string(core::as_text(pending).value_or(""));
    }
    std::string call(const std::string& name, const std::string& given = "{}") {
        return shown(runtime.wait(task(name, given)));
    }
    // Lets other commands come while the model is still silent.
    std::string meanwhile(const std::string& name, const std::string& given,
                          const std::function<void()>& others) {
        held = true;
        const int before = calls;
        auto answer = std::async(std::launch::async, [&] { return call(name, given); });
        EXPECT_TRUE(net::eventually([&] { return calls > before; }));
        others();
        held = false;
        return answer.get();
    }

    std::atomic<bool> held = false;
    std::atomic<int> calls = 0;
    core::Guarded<std::string> reply{"hi"};
    net::ScriptedUpstream model;
    const core::TempDir home{core::memory_folder()};
    Pages pages;
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                settings::FreeRoutes({}), config()),
        takeover::User{home.path(), {{"PATH", "/usr/bin:/bin"}}}};
};

TEST_F(AssistantCommands, WorkWhileTheModelThinks) {
    const std::string send = R"({"message":"Hello","lang":"en"})";
    EXPECT_EQ(meanwhile("me_send", send, [&] { EXPECT_EQ(call("me_status"), "Hello|"); }),
              "Hello|hi|");
    EXPECT_THAT(pages.events.copy(),
                testing::Contains(R"(ravo://me-step {"kind":"delta","text":"hi","command":"",)"
                                  R"("output":"","exit_code":null,"timed_out":false})"));
    EXPECT_EQ(meanwhile("me_send", send, [&] { EXPECT_EQ(call("me_stop"), "null"); }),
              "Hello|hi|Hello|All right, I'll stop.|");
    EXPECT_EQ(
        meanwhile("me_send", send,
                  [&] {
                      EXPECT_EQ(call("me_dismiss", R"({"lang":"en"})"),
                                "Hello|hi|Hello|All right, I'll stop.|Hello|Hold off|"
                                "All right, I won't touch it.|");
                  }),
        "Hello|hi|Hello|All right, I'll stop.|Hello|Hold off|All right, I won't touch it.|hi|");
    EXPECT_EQ(meanwhile("me_send", send, [&] { EXPECT_EQ(call("me_clear"), ""); }), "");
    EXPECT_EQ(meanwhile("me_send", send, [&] { EXPECT_EQ(call("me_truncate_last_turn"), ""); }),
              "");
    EXPECT_EQ(meanwhile("me_send", send,
                        [&] { EXPECT_EQ(call("me_set_place", R"({"mode":"config"})"), ""); }),
              "");
    EXPECT_EQ(call("me_set_place", R"({"mode":"project"})"), "Hello|hi|");

    reply.write([](std::string& text) { text = "```bash\\ntouch a\\n```"; });
    EXPECT_THAT(call("me_send", R"({"message":"a","lang":"en","autoWrite":true,"authMode":"ask"})"),
                testing::EndsWith("|touch a"));
    EXPECT_THAT(meanwhile("me_confirm", R"({"lang":"en"})",
                          [&] {
                              EXPECT_THAT(call("me_confirm", R"({"lang":"en"})"),
                                          HasSubstr("Nothing is waiting for a go-ahead.|"));
                          }),
                HasSubstr("✓ Wrote under:"));
    EXPECT_TRUE(std::filesystem::exists(home / "config/projects/default/a"));
}

TEST_F(AssistantCommands, EndWithTheProgram) {
    held = true;
    runtime.loops().start([this]() -> net::Task<void> {
        co_await task("me_send", R"({"message":"Hello","lang":"en"})");
    });
    EXPECT_TRUE(net::eventually([&] { return calls == 1; }));
}

TEST_F(AssistantCommands, QuickChatsAreKept) {
    EXPECT_EQ(call("quick_gateway_chat", R"({"message":" "})"), "消息不能为空");
    EXPECT_EQ(call("save_quick_chat_history", R"({"history":{"provider_id":"p"}})"), "null");
    EXPECT_TRUE(std::filesystem::exists(home / "config/quick-chat.json"));
    EXPECT_EQ(call("clear_quick_chat_history"), "null");
    EXPECT_EQ(call("get_quick_chat_history"), "");
    EXPECT_FALSE(find_console_command("me_send"));
}

}  // namespace
