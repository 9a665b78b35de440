#include "takeover/client_environment.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "platform/spawn.hpp"
#include "takeover/profiles.hpp"
#include "takeover/values.hpp"

namespace fs = std::filesystem;
using ravo::core::read_text, ravo::core::write_text;
using namespace ravo::takeover;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

namespace {

class ClientEnvironmentTest : public testing::Test {
protected:
    ClientEnvironmentTest() {
        situation.config.gateway_client_api_key = "client-key-123";
        fs::create_directories(situation.config_dir);
    }

    std::string shell_file() { return read_text(home / ".bashrc"); }
    void put_shell_file(const std::string& text) { write_text(home / ".bashrc", text); }

    ravo::core::TempDir home{ravo::core::memory_folder()};
    ravo::core::FakeClock clock;
    Situation situation{home / "config", {}, {home.path(), {{"SHELL", "/bin/bash"}}}, {}, clock};
};

}  // namespace

TEST_F(ClientEnvironmentTest, ClaudeIsSetUpAndGivenBack) {
    const std::string original = "# mine\nexport ANTHROPIC_API_KEY=vendor\n";
    put_shell_file(original);
    situation.config.active_takeover_ids = {"claude-code"};
    ASSERT_TRUE(install_for(situation, " ALL "));
    EXPECT_EQ(shell_file(),
              "# mine\n: # ravo # export ANTHROPIC_API_KEY=vendor\n"
              "export ANTHROPIC_AUTH_TOKEN='client-key-123'\n"
              "export ANTHROPIC_BASE_URL='http://127.0.0.1:8787'\n"
              "export PATH=\"$PATH\":'" +
                  (home / "config/bin").string() + "'\n");
    const ClientsEnvStatus taken_over = status(situation);
    EXPECT_TRUE(taken_over.claude.configured);
    EXPECT_EQ(taken_over.claude.variables.at("ANTHROPIC_AUTH_TOKEN"), "clie****-123");
    EXPECT_EQ(taken_over.claude.variables.at("ANTHROPIC_API_KEY"), "未设置");
    EXPECT_FALSE(taken_over.codex.configured);
    EXPECT_FALSE(taken_over.has_issues);

    write_text(home / ".claude/settings.json",
               R"({"env":{"ANTHROPIC_BASE_URL":"http://vendor","ANTHROPIC_API_KEY":""}})");
    EXPECT_THAT(status(situation).claude.issues,
                ElementsAre(HasSubstr("env 里另设了 ANTHROPIC_BASE_URL，")));
    situation.config.port = 9878;
    EXPECT_THAT(status(situation).claude.missing, ElementsAre("ANTHROPIC_BASE_URL"));

    situation.config.active_takeover_ids.clear();
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), original);
    EXPECT_FALSE(fs::exists(home / ".bashrc.ravo-backup"));
}

TEST_F(ClientEnvironmentTest, CodexIsSetUpAndGivenBack) {
    situation.config.active_takeover_ids = {"Codex"};
    situation.config.codex_takeover_enabled = true;
    EXPECT_THAT(status(situation).codex.issues, ElementsAre(HasSubstr("config.toml 未正确指向")));
    EXPECT_EQ(status(situation).codex.missing.size(), 4u);
    ASSERT_TRUE(install_for(situation, "codex"));
    const ClientsEnvStatus taken_over = status(situation);
    EXPECT_TRUE(taken_over.codex.configured);
    EXPECT_EQ(taken_over.codex.variables.at("CODEX_CONFIG"), "http://127.0.0.1:8787/v1");
    EXPECT_FALSE(taken_over.has_issues);
    ASSERT_TRUE(uninstall_for(situation, "codex"));
    EXPECT_EQ(shell_file(), "");
    EXPECT_FALSE(fs::exists(home / ".codex/config.toml"));

    write_text(home / ".codex/auth.json", "{broken");
    EXPECT_FALSE(install_for(situation, "codex"));
    EXPECT_EQ(shell_file(), "");
}

TEST_F(ClientEnvironmentTest, UnknownClientsChangeNothing) {
    const auto installed = install_for(situation, " Gemini ");
    ASSERT_FALSE(installed);
    EXPECT_EQ(installed.error().message, "未知的接管目标「gemini」；可用值：claude / codex / all");
    EXPECT_FALSE(fs::exists(home / ".bashrc"));
}

// Another host or key does not look like ours.
TEST_F(ClientEnvironmentTest, AChangedAddressAndKeyAreStillOurs) {
    situation.config.host = "192.168.1.20";
    situation.config.active_takeover_ids = {"claude-code", "codex"};
    ASSERT_TRUE(install_for(situation, "claude"));
    ASSERT_TRUE(install_for(situation, "codex"));
    situation.config.host = "192.168.1.21";
    situation.config.gateway_client_api_key = "another-key";

    // Codex can't follow now, and does so as soon as it can.
    const std::string codex = read_text(home / ".codex/config.toml");
    write_text(home / ".codex/config.toml", "broken = ");
    EXPECT_FALSE(follow_gateway(situation));
    EXPECT_THAT(shell_file(), HasSubstr("export ANTHROPIC_AUTH_TOKEN='another-key'\n"));
    EXPECT_THAT(shell_file(), HasSubstr("export OPENAI_API_KEY='client-key-123'\n"));
    write_text(home / ".codex/config.toml", codex);
    ASSERT_TRUE(follow_gateway(situation));
    EXPECT_THAT(shell_file(), HasSubstr("export OPENAI_API_KEY='another-key'\n"));
    EXPECT_THAT(read_text(home / ".codex/config.toml"), HasSubstr("192.168.1.21"));

    situation.config.host = "192.168.1.22";
    situation.config.gateway_client_api_key = "third-key";
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), "");
    EXPECT_FALSE(fs::exists(home / ".codex/config.toml"));
    EXPECT_THAT(situation.config.active_takeover_ids, IsEmpty());
}

// Also those that lead to the gateway: the user may have set it up himself.
TEST_F(ClientEnvironmentTest, UninstallLeavesTheUsersOwnValues) {
    const std::string mine =
        "export ANTHROPIC_BASE_URL=https://vendor.example\n"
        "export ANTHROPIC_AUTH_TOKEN=client-key-123\n"
        "export OPENAI_BASE_URL=http://127.0.0.1:8787/v1\n";
    situation.user.environment.set("OPENAI_API_KEY", "vendor-key");
    put_shell_file(mine);
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), mine);
    ASSERT_TRUE(install_for(situation, "all"));
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), mine);
    EXPECT_EQ(situation.user.environment.get("ANTHROPIC_BASE_URL"), std::nullopt);
    EXPECT_EQ(situation.user.environment.get("OPENAI_API_KEY"), "vendor-key");
}

// They have the same built-in key and the same list of ports.
TEST_F(ClientEnvironmentTest, OfTwoConfigurationsEachGivesBackItsOwn) {
    const std::string original = "# mine\nexport ANTHROPIC_API_KEY=vendor\n";
    put_shell_file(original);
    situation.config.gateway_client_api_key = "mint-harbor-tk";
    Situation other = situation;
    other.config_dir = home / "other";
    fs::create_directories(other.config_dir);
    other.config.port = 9878;
    const auto install = [](Situation& situation, const std::string& client) {
        ASSERT_TRUE(install_for(situation, client));
        for (const auto& agent : agents_of_client(client))
            situation.config.set_taken_over(agent, true);
    };
    const auto seen = [&] {
        const auto codex = home / ".codex/config.toml";
        return shell_file() + (fs::exists(codex) ? read_text(codex) : "");
    };

    install(situation, "codex");
    const std::string with_codex = seen();
    ASSERT_TRUE(uninstall_for(other, "all"));
    EXPECT_EQ(seen(), with_codex) << "it has taken nothing over";
    install(other, "claude");
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_THAT(shell_file(), HasSubstr("export ANTHROPIC_AUTH_TOKEN='mint-harbor-tk'\n"));
    EXPECT_THAT(seen(), Not(HasSubstr("OPENAI")));

    // Both want Claude Code: it stays with the one that took it over last.
    install(situation, "claude");
    install(other, "claude");
    const std::string with_other = shell_file();
    EXPECT_THAT(with_other, HasSubstr("\nexport ANTHROPIC_BASE_URL='http://127.0.0.1:9878'\n"));
    situation.config.port = 18887;
    ASSERT_TRUE(follow_gateway(situation));
    EXPECT_EQ(shell_file(), with_other);
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), with_other);
    ASSERT_TRUE(uninstall_for(other, "all"));
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), original);
}

TEST_F(ClientEnvironmentTest, AServerOfTheUsersOwnIsNoOtherConfiguration) {
    const std::string original = "export ANTHROPIC_API_KEY=vendor\n",
                      added = "export ANTHROPIC_BASE_URL=http://localhost:11434\n";
    put_shell_file(original);
    ASSERT_TRUE(install_for(situation, "claude"));
    situation.config.set_taken_over("claude-code", true);
    put_shell_file(shell_file() + added);
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), original + added);
}

TEST_F(ClientEnvironmentTest, ATakeoverWithoutARecordIsGivenBack) {
    put_shell_file("export MINE=1\n");
    ASSERT_TRUE(install_for(situation, "all"));
    for (const auto& agent : agents_of_client("all")) situation.config.set_taken_over(agent, true);
    fs::remove(situation.config_dir / "handed-out.json");
    ASSERT_TRUE(uninstall_for(situation, "all"));
    EXPECT_EQ(shell_file(), "export MINE=1\n");
}

TEST_F(ClientEnvironmentTest, StatusNamesWhatIsLeftOver) {
    const struct {
        const char* url;
        bool left_over;
    } cases[] = {{"HTTP://127.0.0.1:8787/", true},
                 {"http://127.0.0.1:8787/v1/", true},
                 {"http://127.0.0.1:87871", false},
                 {"https://vendor.example", false},
                 {"", false}};
    for (const auto& c : cases) {
        situation.user.environment.set("ANTHROPIC_BASE_URL", c.url);
        situation.user.environment.set("OPENAI_BASE_URL", c.url);
        const ClientsEnvStatus now = status(situation);
        EXPECT_EQ(now.claude.issues.size(), c.left_over ? 1u : 0u) << c.url;
        EXPECT_EQ(now.codex.issues.size(), c.left_over ? 1u : 0u) << c.url;
        EXPECT_EQ(now.has_issues, c.left_over) << c.url;
        EXPECT_TRUE(now.claude.missing.empty());
    }
}

TEST_F(ClientEnvironmentTest, RepairRemovesWhatStatusComplainsOf) {
    const std::string foreign = "export ANTHROPIC_API_KEY=vendor\n";
    put_shell_file(
        "export ANTHROPIC_BASE_URL=http://127.0.0.1:8787\n"
        "export OPENAI_BASE_URL=\"http://localhost:8787/v1\"\n" +
        foreign);
    ASSERT_TRUE(status(situation).has_issues);
    take_over_again(situation);
    EXPECT_TRUE(status(situation).has_issues) << "a repair was not asked for";
    repair(situation);
    EXPECT_FALSE(status(situation).has_issues);
    EXPECT_EQ(shell_file(), foreign);
}

// Claude Code would take the other key and pass the gateway by.
TEST_F(ClientEnvironmentTest, RepairTakesOtherKeysOfClaudeOutOfForce) {
    ASSERT_TRUE(install_for(situation, "claude"));
    situation.config.set_taken_over("claude-code", true);
    const std::string taken_over = shell_file();
    put_shell_file(taken_over + "export ANTHROPIC_API_KEY=mine\nexport CLAUDE_CODE_API_KEY=x\n");
    situation.user.environment.set("ANTHROPIC_API_KEY", "mine");
    EXPECT_EQ(status(situation).claude.issues.size(), 2u);
    repair(situation);
    EXPECT_EQ(status(situation).claude.issues.size(), 0u);
    EXPECT_TRUE(status(situation).claude.configured);
    ASSERT_TRUE(uninstall_for(situation, "claude"));
    EXPECT_EQ(shell_file(), "export ANTHROPIC_API_KEY=mine\nexport CLAUDE_CODE_API_KEY=x\n");
}

TEST_F(ClientEnvironmentTest, AnInstallationBringsADeletedProfileBack) {
    ASSERT_TRUE(delete_profile(situation.config_dir, "claude-code"));
    ASSERT_TRUE(install_for(situation, "claude"));
    situation.config.set_taken_over("claude-code", true);
    situation.config.gateway_client_api_key = "another-key";
    ASSERT_TRUE(follow_gateway(situation));
    EXPECT_THAT(shell_file(), HasSubstr("export ANTHROPIC_AUTH_TOKEN='another-key'\n"));
}

TEST_F(ClientEnvironmentTest, LaunchScriptsHandOverTheExactKey) {
    const std::string key = "a'b $(id) \\ \"c\"\nd";
    situation.config.gateway_client_api_key = key;
    ASSERT_TRUE(write_launch_scripts(situation));
    const fs::path script = situation.config_dir / "claude-ravo.sh";
    EXPECT_EQ(fs::status(script).permissions(), fs::perms(0700));
    const auto run = [&](const std::string& program) {
        write_text(home / "bin" / program,
                   "#!/bin/sh\nprintf '%s|' \"$ANTHROPIC_AUTH_TOKEN\" \"$OPENAI_BASE_URL\" \"$@\"");
        fs::permissions(home / "bin" / program, fs::perms::owner_all);
        const auto finished =
            ravo::platform::run_hidden({situation.config_dir / launch_script_basename(program),
                                        {"-p", "two words"},
                                        {{"PATH", (home / "bin").string() + ":/usr/bin:/bin"}}});
        return finished ? finished->output : finished.error().chain();
    };
    const std::string variables = key + "|http://127.0.0.1:8787/v1|";
    EXPECT_EQ(run("claude"), variables + "-p|two words|");
    EXPECT_EQ(run("codex"),
              variables +
                  "-c|model_provider=ravo|-c|model=\"ravo-gpt-4\"|-c|model_providers.ravo={"
                  "name=\"RAVO\",base_url=\"http://127.0.0.1:8787/v1\",wire_api=\"responses\","
                  "env_key=\"OPENAI_API_KEY\"}|-p|two words|");
}

TEST_F(ClientEnvironmentTest, EverythingIsGivenBackWhileTheProgramIsAway) {
    TakeoverProfile mine;
    mine.id = "mine";
    mine.env_vars = {{"MY_URL", "{openai_base}/x"}, {"MY_MODE", "gateway"}};
    ASSERT_TRUE(upsert_profile(situation.config_dir, mine));
    situation.config.active_takeover_ids = {"claude-code", "gone", "mine"};
    repair(situation);
    EXPECT_THAT(shell_file(), HasSubstr("export MY_URL='http://127.0.0.1:8787/v1/x'\n"));
    EXPECT_TRUE(status(situation).claude.configured);
    clear_active_env_writes(situation);
    EXPECT_EQ(shell_file(), "");
}
