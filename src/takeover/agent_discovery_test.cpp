#include "takeover/agent_discovery.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "takeover/agent_adapters.hpp"

namespace fs = std::filesystem;
using namespace ravo::takeover;
using ravo::core::write_text;
using testing::Contains, testing::ElementsAre, testing::IsEmpty;

namespace {

class AgentDiscovery : public testing::Test {
protected:
    AgentDiscovery() {
        const fs::path unreadable = home / "loop", first = home / "bin", second = home / "more";
        fs::create_symlink("loop", unreadable);
        for (const auto& program : {first / "claude", first / "claude-dev", first / "code",
                                    first / "My Tool", second / "My Tool", first / "codex.js"})
            install(program);
        write_text(first / "claude-notes", "not a program");
        user = {home.path(),
                {{"PATH", unreadable.string() + "::" + first.string() + ":" + second.string()},
                 {"aider_model", "x"},
                 {"OPENAI_API_KEY_OLD", "x"}}};
    }

    static void install(const fs::path& program) {
        write_text(program, "");
        fs::permissions(program, fs::perms(0755));
    }
    std::vector<DiscoveredAgent> discover(std::string_view query) {
        return discover_agents(home / "config", query, user);
    }
    DiscoveredAgent found(std::string_view query, std::string_view id) {
        for (auto& agent : discover(query))
            if (agent.id == id) return agent;
        ADD_FAILURE() << query << " doesn't find " << id;
        return {};
    }

    ravo::core::TempDir home{ravo::core::memory_folder()};
    User user;
};

}  // namespace

TEST_F(AgentDiscovery, FindsWhatAWordMeans) {
    const struct {
        const char* query;
        std::vector<std::string> ids;
    } cases[] = {
        {"Claude", {"claude-code", "discovered-claude-dev"}},
        {"code", {"claude-code", "codex", "opencode", "qwen-code", "vscode"}},
        {"openai", {"codex"}},
        {"aider2000", {"aider"}},
        {" MY TOOL ", {"discovered-my-tool"}},
        {"灵", {"lingma"}},
        {"no such agent", {}},
    };
    for (const auto& c : cases) {
        std::vector<std::string> ids;
        for (const auto& agent : discover(c.query)) ids.push_back(agent.id);
        if (c.query == std::string("code")) {
            for (const auto& id : c.ids) EXPECT_THAT(ids, Contains(id));
            EXPECT_THAT(ids, testing::Not(Contains("discovered-code")));
        } else {
            EXPECT_EQ(ids, c.ids) << c.query;
        }
    }
    for (const char* query : {"", "  ", "x"})
        EXPECT_EQ(discover(query).size(), agent_adapters().size()) << query;
}

TEST_F(AgentDiscovery, TellsWhyAndHowSure) {
    const auto claude = found("claude", "claude-code");
    EXPECT_EQ(claude.confidence, "high");
    EXPECT_TRUE(claude.already_added);
    EXPECT_THAT(claude.hit_reasons, ElementsAre("CLI: " + (home / "bin/claude").string()));
    EXPECT_THAT(claude.skill_dirs, ElementsAre("~/.claude/skills"));

    EXPECT_THAT(found("aider", "aider").hit_reasons, ElementsAre("环境变量: AIDER"));
    EXPECT_EQ(found("codex", "codex").cli_path, (home / "bin/codex.js").string());

    const auto cursor = found("cursor", "cursor");
    EXPECT_TRUE(cursor.requires_path);
    EXPECT_EQ(cursor.warning, "未识别为 Agent，请补充目录");
    EXPECT_THAT(cursor.hit_reasons, ElementsAre("关键词匹配（本机未检测到 CLI/目录）"));
    fs::create_directories(home / ".agents/skills");  // agents share this folder
    EXPECT_FALSE(found("cursor", "cursor").requires_path);

    const auto kimi = found("kimi", "kimi");
    EXPECT_EQ(kimi.confidence, "low");
    EXPECT_THAT(kimi.hit_reasons, ElementsAre("已知客户端目录（本机未检出，可主动接管）"));
    EXPECT_EQ(kimi.skill_dirs.size(), 2u);
    install(home / "bin/kimi");
    fs::create_directories(home / ".kimi");
    const auto listed = known_agents(home / "config", user);
    EXPECT_EQ(listed.front().name, "Claude Code");
    EXPECT_THAT(found("kimi", "kimi").hit_reasons,
                ElementsAre("CLI: " + (home / "bin/kimi").string(),
                            "配置目录: " + (home / ".kimi").string(), "已知客户端目录"));
}

TEST_F(AgentDiscovery, AFoundCommandBecomesAProfile) {
    const DiscoveredAgent tool = found("my tool", "discovered-my-tool");
    EXPECT_EQ(tool.name, "my tool");
    EXPECT_TRUE(tool.requires_path);
    const struct {
        std::optional<std::string> folder;
        std::vector<std::string> settings_dirs, skill_dirs;
    } cases[] = {
        {"~/job/.foo/skills/", {home / "job/.foo"}, {home / "job/.foo/skills"}},
        {" ~/job/.foo ", {home / "job/.foo"}, {home / "job/.foo/skills"}},
        {"  ", {}, {}},
        {{}, {}, {}},
    };
    for (const auto& c : cases) {
        const TakeoverProfile profile = discovered_to_profile(tool, c.folder, user);
        EXPECT_EQ(profile.settings_dirs, c.settings_dirs);
        EXPECT_EQ(profile.skill_dirs, c.skill_dirs);
        EXPECT_EQ(profile.settings_path.value_or(""),
                  c.settings_dirs.empty() ? "" : c.settings_dirs.front());
        EXPECT_EQ(profile.description, "由环境发现添加 · PATH: " + (home / "bin/My Tool").string());
        EXPECT_EQ(resolve_cli_path(profile, user), home / "bin/My Tool");
    }
}
