#include <gmock/gmock.h>

#include "app/testing.hpp"
#include "commands/table.hpp"
#include "takeover/testing.hpp"

using namespace ravo;
using namespace ravo::commands;
using core::parsed, core::read_text, core::write_text;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;
namespace fs = std::filesystem;

namespace {

// A user with a few agents. The gateway doesn't answer on the port in the settings, but on another.
struct TakeoverCommands : testing::Test {
    TakeoverCommands() {
        gateway.answers({app::health_of(home / "config")});
        for (const auto* program : {"claude", "opencode", "my tool"}) {
            write_text(home / "bin" / program, "");
            fs::permissions(home / "bin" / program, fs::perms(0755));
        }
        fs::create_directories(home / ".mytool/skills");
        write_text(home / ".workbuddy/models.json", "[]\n");
        write_text(home / ".bashrc", "# mine\n");
    }

    json::value answer(const core::Result<json::value>& answer) {
        return answer ? *answer : json::value(answer.error().message);
    }
    json::value window(std::string_view name, std::string_view given = "{}") {
        const json::value value = parsed(given);
        const WindowArguments arguments(name, value);
        return answer(
            runtime.wait(invoke(*find_window_command(name), {runtime, pages}, arguments)));
    }
    json::value console(std::string_view name, std::string_view given = "{}") {
        const json::value value = parsed(given);
        const ConsoleArguments arguments(value);
        return answer(
            runtime.wait(invoke(*find_console_command(name), {runtime, pages}, arguments)));
    }

    // Returns all files of the user that don't belong to our program.
    std::map<std::string, std::string> files() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(home.path()))
            if (entry.is_regular_file() && !core::contains(entry.path().string(), "ravo"))
                files[entry.path().string()] = read_text(entry);
        std::erase_if(files, [&](const auto& file) {
            return file.first.starts_with((home / "config").string());
        });
        return files;
    }
    std::string shell_file() const { return takeover::without_marks(read_text(home / ".bashrc")); }

    static settings::AppConfig config_for(std::uint16_t answering) {
        settings::AppConfig config;
        config.port = net::free_port();
        config.port_fallback_ports = {answering};
        return config;
    }

    const core::TempDir home{core::memory_folder()};
    net::ScriptedUpstream gateway;
    windowing::Shell pages;
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                settings::FreeRoutes(core::Environment()),
                                                config_for(gateway.port())),
        takeover::User{home.path(), {{"SHELL", "/bin/bash"}, {"PATH", (home / "bin").string()}}}};
};

}  // namespace

TEST_F(TakeoverCommands, AnUnknownAgentIsFoundAddedTakenOverAndGivenBack) {
    json::value found = console("discover_agents", R"({"query":"my tool"})");
    ASSERT_EQ(found.as_array().size(), 1u);
    EXPECT_EQ(found.at(0).at("requires_path"), json::value(true));

    const auto add = [&](const std::string& folder) {
        return console("add_discovered_agents",
                       R"({"items":[{"id":"discovered-my-tool","name":"my tool","vendor":"x",
                            "protocol":"openai","requiresPath":true,"extraPath":")" +
                           folder + R"(","envVars":{"MY_URL":"{openai_base}"}}]})");
    };
    EXPECT_EQ(add(" "), "「my tool」需补充配置或技能目录");
    EXPECT_EQ(console("add_discovered_agents",
                      R"({"items":[{"id":"a","name":"","vendor":"","protocol":"openai"},
                                   {"id":"b/c","name":"","vendor":"","protocol":"openai"}]})"),
              "客户端 ID 不合法：b/c");
    EXPECT_EQ(console("list_takeover_profiles").as_array().size(),
              takeover::builtin_profiles().size())
        << "not the first, either";
    EXPECT_EQ(add("~/nowhere"), json::value("目录不存在：" + (home / "nowhere").string()));
    EXPECT_EQ(add("~/.mytool").at(0).at("settings_detected"), json::value(true));
    EXPECT_EQ(add("~/.mytool"), "所选 Agent 均已在列表中");

    const auto before = files();
    const std::string id = R"({"profileId":"discovered-my-tool"})";
    const json::value preview = console("preview_takeover", id);
    EXPECT_EQ(preview.at("env_names"), json::value({"MY_URL"}));
    EXPECT_EQ(files(), before);
    EXPECT_EQ(console("apply_takeover_profile", id).at("configured"), json::value(true));
    EXPECT_THAT(shell_file(),
                testing::StartsWith("# mine\nexport MY_URL='" + gateway.url() + "/v1'\n"));
    EXPECT_TRUE(fs::exists(home / ".mytool/skills/ravo/SKILL.md"));

    write_text(home / ".bashrc", read_text(home / ".bashrc") + "alias ll='ls -l'\n");
    EXPECT_EQ(console("release_takeover_profile", id).at("configured"), json::value(false));
    EXPECT_EQ(shell_file(), "# mine\nalias ll='ls -l'\n");
    write_text(home / ".bashrc", "# mine\n");
    EXPECT_EQ(files(), before);
}

TEST_F(TakeoverCommands, DriftTellsWhatWasEdited) {
    const std::string id = R"({"profileId":"workbuddy"})";
    ASSERT_EQ(window("apply_takeover_profile", id).at("configured"), json::value(true));
    EXPECT_EQ(window("probe_takeover_drift", id), parsed(R"({"drifted":false,"detail":""})"));
    const fs::path file = home / ".workbuddy/models.json";
    write_text(file, core::replace_all(read_text(file), gateway.url(), "http://other"));
    EXPECT_EQ(window("probe_takeover_drift", id),
              parsed(R"({"drifted":true,"detail":"kotai 的 URL 已改动"})"));
    EXPECT_EQ(find_console_command("probe_takeover_drift"), nullptr);
}

TEST_F(TakeoverCommands, OneSwitchForClaudeAndCodex) {
    for (const auto* id : {"codex", "workbuddy"})
        window("apply_takeover_profile", R"({"profileId":")" + std::string(id) + "\"}");
    const json::value on = console("set_auto_takeover", "true");
    EXPECT_EQ(on.at("claude").at("configured"), json::value(true));
    EXPECT_EQ(on.at("codex").at("configured"), json::value(true));
    console("set_auto_takeover", "false");
    EXPECT_THAT(shell_file(), Not(HasSubstr(gateway.url())));
    EXPECT_THAT(runtime.config_store->config()->active_takeover_ids, ElementsAre("workbuddy"));
    ASSERT_TRUE(runtime.wait(runtime.sync_client_endpoints_to_listen_port()));
    EXPECT_THAT(shell_file(), Not(HasSubstr(gateway.url()))) << "still off";
    EXPECT_THAT(read_text(home / ".workbuddy/models.json"), HasSubstr(gateway.url()));
    console("uninstall_clients_env");
    EXPECT_EQ(read_text(home / ".workbuddy/models.json"), "[]\n");
    EXPECT_EQ(shell_file(), "# mine\n");
}

TEST_F(TakeoverCommands, TheUsersOwnProfiles) {
    const auto save = [&](const std::string& id, const std::string& name) {
        return window("save_takeover_profile",
                      R"({"input":{"id":")" + id + R"(","name":")" + name +
                          R"(","vendor":" v ","description":"","protocol":"openai","envVars":
                              {"A":"1"},"settingsPath":" ","launchCommand":" x ",
                              "skillDirs":["~/.mine/skills"]}})");
    };
    EXPECT_EQ(save("  ", "x"), "客户端 ID 与名称不能为空");
    EXPECT_EQ(save("my agent", "x"), "客户端 ID 仅允许英文、数字、- 和 _");
    const json::value saved = save(" Mine ", " My own ");
    EXPECT_EQ(saved.at("id"), "Mine");
    EXPECT_EQ(saved.at("vendor"), "v");
    EXPECT_EQ(saved.at("settings_path"), json::value(nullptr));
    EXPECT_EQ(saved.at("launch_command"), " x ");

    fs::create_directories(home / ".mine/skills");
    window("apply_takeover_profile", R"({"profileId":"workbuddy"})");
    window("apply_takeover_profile", R"({"profileId":"mine"})");
    EXPECT_THAT(shell_file(), HasSubstr("export A='1'\n"));
    EXPECT_EQ(window("delete_takeover_profile", R"({"profileId":"MINE"})"), json::value(nullptr));
    EXPECT_THAT(shell_file(), Not(HasSubstr("export A")));
    EXPECT_TRUE(fs::is_empty(home / ".mine/skills"));
    EXPECT_THAT(runtime.config_store->config()->active_takeover_ids, ElementsAre("workbuddy"));

    write_text(home / "agent.json", "{\"anthropic\":1}");
    const std::string file = (home / "agent.json").string();
    EXPECT_EQ(window("parse_takeover_config_path", R"({"path":")" + file + "\"}").at("id"),
              "custom-agent");
    EXPECT_EQ(window("list_takeover_profiles").as_array().size(),
              takeover::builtin_profiles().size());
    window("parse_takeover_config_path", R"({"path":"~/agent.json","save":true})");
    EXPECT_EQ(window("list_takeover_profiles").as_array().back().at("id"), "custom-agent");
    const std::string before = shell_file(), id = R"({"profileId":"custom-agent"})";
    window("apply_takeover_profile", id);
    EXPECT_THAT(shell_file(), HasSubstr("export ANTHROPIC_BASE_URL='" + gateway.url() + "'\n"));
    window("release_takeover_profile", id);
    EXPECT_EQ(shell_file(), before);
    EXPECT_EQ(window("parse_takeover_config_path", R"({"path":" /none "})"), "文件不存在：/none");
    EXPECT_EQ(window("can_ai_parse_takeover"), json::value(false));
}

TEST_F(TakeoverCommands, OneAgentInDepth) {
    const std::string id = R"({"profileId":"CODEX"})";
    const auto skill = [&](const std::string& folder, const std::string& name) {
        write_text(home / folder / "SKILL.md", "---\nname: " + name + "\ndescription: d\n---\n");
    };
    skill(".agents/skills/Report", "中 Report");
    skill(".codex/skills/report", "another");
    skill(".codex/skills/.cache", "hidden");
    skill(".codex/skills/abc", "Abc");
    fs::create_directories(home / ".codex/plugins/tool");
    write_text(home / "config/store/staged.json",
               R"({"skills":{"o__r__abc":{"name":"","repo_id":"","relative_path":"x/abc",
                   "installed_at":""}}})");
    // Twice as many bytes as the limit, but fewer characters than the limit.
    std::string text = "# ";
    for (int i = 0; i < 150'000; ++i) text += "字";
    write_text(home / ".codex/config.toml", text);

    json::value agent = window("get_agent_advanced", id);
    EXPECT_EQ(agent.at("settings_root"), json::value((home / ".codex").string()));
    ASSERT_EQ(agent.at("skills").as_array().size(), 2u);
    EXPECT_EQ(agent.at("skills").at(0).at("ravo_mark"), "library");
    EXPECT_EQ(agent.at("skills").at(1).at("path"),
              json::value((home / ".agents/skills/Report").string()));
    EXPECT_EQ(agent.at("plugins").at(0).at("name"), "tool");
    EXPECT_EQ(agent.at("config").at("content"), json::value(text));
    EXPECT_EQ(agent.at("config").at("truncated"), json::value(false));
    write_text(home / ".codex/config.toml", text + text);
    agent = window("get_agent_advanced", id);
    EXPECT_EQ(core::count_characters(agent.at("config").at("content").as_string()), 200'012u);

    const auto save = [&](std::string_view members) {
        return window("save_agent_advanced_path",
                      R"({"profileId":"codex",)" + std::string(members) + "}");
    };
    EXPECT_EQ(save(R"("path":"~/none")"), json::value("目录不存在：" + (home / "none").string()));
    EXPECT_EQ(save(R"("path":"~/.mytool","skillDirs":"~/a;~/.bashrc")"),
              json::value("不是目录：" + (home / ".bashrc").string()));
    EXPECT_FALSE(fs::exists(home / "config/takeover-profiles.json"));
    agent = save(R"("path":" ~/.mytool ","skillDirs":"~/a; ~/b|\n~/c")");
    EXPECT_EQ(agent.at("settings_root"), json::value((home / ".mytool").string()));
    EXPECT_EQ(agent.at("skill_dirs_text"), "~/a;~/b;~/c");
    EXPECT_EQ(save(R"("path":"")").at("settings_root"), json::value((home / ".codex").string()));
    EXPECT_EQ(window("get_agent_advanced", R"({"profileId":"foo"})"), "未找到 Agent：foo");
}

TEST_F(TakeoverCommands, WithoutAGatewayNothingIsWritten) {
    gateway.answers({{.status = 404}});
    for (const auto& refused :
         {console("install_clients_env"),
          console("apply_takeover_profile", R"({"profileId":"codex","auto_start":false})")})
        EXPECT_THAT(std::string(refused.as_string()), testing::StartsWith("gateway_not_running:"));
    EXPECT_EQ(shell_file(), "# mine\n");
    EXPECT_THAT(runtime.config_store->config()->active_takeover_ids, IsEmpty());
}
