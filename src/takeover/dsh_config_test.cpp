#include "takeover/dsh_config.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/testing.hpp"
#include "takeover/yaml.hpp"

namespace ravo::takeover::dsh {
namespace {

namespace fs = std::filesystem;

std::string rewritten(const std::string& text) {
    const auto tree = parse_foreign_yaml(text);
    if (!tree) return tree.error().is(std::errc::not_supported) ? "not supported" : "no YAML";
    const auto written = write_foreign_yaml(*tree);
    return written ? *written : "not supported";
}

TEST(ForeignYaml, KeepsWhatEveryReaderWouldSee) {
    const struct {
        std::string text, rewritten;
    } cases[] = {
        {"[yes, 1.10, 0x1F, 2026-01-05, ~, 1e3, plain]",
         "- yes\n- 1.10\n- 0x1F\n- 2026-01-05\n- null\n- 1e3\n- plain\n"},
        {"['yes', \"1.10\", 'null', '', 'a: b', '- x', \"\\u2028\\x7f\"]",
         "- \"yes\"\n- \"1.10\"\n- \"null\"\n- \"\"\n- \"a: b\"\n- \"- x\"\n- \"\\L\\x7f\"\n"},
        {"b: {2: x, ' ': y}\na: # gone\n  - - 1\n    - {}\n  - |\n    two\n    lines\n",
         "a:\n  - - 1\n    - {}\n  - \"two\\nlines\\n\"\nb:\n  \" \": y\n  2: x\n"},
        {"base: &b {x: 1}\nown:\n  <<: *b\n", "base:\n  x: 1\nown:\n  <<:\n    x: 1\n"},
        {"- !!js process.env.KEY\n- !own 'x'\n", "- !!js \"process.env.KEY\"\n- !own \"x\"\n"},
        {"\"\\N\"", "not supported"},
        {"&a [*a]", "not supported"},
        {"!own {a: 1}", "not supported"},
        {"a: 1\n---\nb: 1\n", "not supported"},
        {"a: 1\n---\n# nothing\n", "a: 1\n"},
        {"---\n---\na: 1\n", "not supported"},
        {" \xFE\xFF:", "not supported"},  // UTF-16
        {std::string("- a:\0 b\n", 8), "not supported"},
        {"- \"\xFFx\"\n", "not supported"},
        {"[1", "no YAML"},
        {"[{\"id\":\"x\"}],", "no YAML"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(rewritten(c.text), c.rewritten);
        if (c.rewritten.ends_with('\n')) {
            EXPECT_EQ(rewritten(c.rewritten), c.rewritten);
        }
    }
}

class Dsh : public testing::Test {
protected:
    Dsh() {
        offer(situation, {"kotai", "4.0"});
        situation.config.gateway_client_api_key = "key";
        situation.probes.resize(1);
        situation.probes[0].name = "4.0";
        situation.probes[0].chat_only = true;
    }

    fs::path profile(const std::string& name, const std::optional<std::string>& patch) const {
        core::write_text(dir / "profiles" / name / "package.json", "{}");
        const fs::path path = dir / "profiles" / name / "cordis.patch.yml";
        if (patch) core::write_text(path, *patch);
        return path;
    }
    std::string take_over() const { return message(by_id("dsh")->config.apply(situation)); }
    std::string give_back() const { return message(by_id("dsh")->config.clear(situation)); }
    static std::string message(const core::Result<void>& done) {
        return done ? "" : done.error().message;
    }
    static std::size_t files_beside(const fs::path& path) {
        return std::distance(fs::directory_iterator(path.parent_path()), fs::directory_iterator()) -
               1 - fs::exists(path);
    }

    core::TempDir dir;
    core::FakeClock clock;
    Situation situation{dir / "config", {}, {dir.path(), {{"DSH_HOME", dir.path()}}}, {}, clock};
};

TEST_F(Dsh, EveryProfileGetsTheProvider) {
    EXPECT_EQ(drift(situation)->detail, "未发现 DSH profile（~/.dsh/profiles）");
    EXPECT_EQ(take_over(), "");
    core::write_text(dir / "profiles" / ".cache" / "package.json", "{}");
    core::write_text(dir / "profiles" / "other" / "readme", "");
    const auto fresh = profile("a", {});
    EXPECT_EQ(drift(situation)->detail, fresh.string() + " 不是数组");
    const std::string own =
        "- id: llm-pi-ai # mine\n  config:\n    providers: {other: {baseURL: 'x'}}\n- id: 7\n";
    const auto shared = profile("b", own);
    EXPECT_EQ(take_over(), "");
    EXPECT_EQ(core::read_text(fresh),
              "- config:\n    providers:\n      ravo:\n        api: openai-completions\n"
              "        baseURL: \"http://127.0.0.1:8787/v1\"\n        displayName: RAVO\n"
              "        headers:\n"
              "          Authorization: \"Bearer key\"\n        models:\n"
              "          - contextWindow: 262144\n            id: kotai\n            input:\n"
              "              - text\n            maxTokens: 32768\n            name: kotai\n"
              "          - contextWindow: 262144\n            id: \"4.0\"\n            input:\n"
              "              - text\n            maxTokens: 32768\n"
              "            name: \"4.0（仅对话）\"\n"
              "  id: llm-pi-ai\n  name: \"@deepseek-ai/dsh-llm-pi-ai\"\n");
    EXPECT_EQ(drift(situation)->detail, "");
    situation.config.gateway_client_api_key = "new";
    EXPECT_EQ(drift(situation)->detail, "API Key 已改动；API Key 已改动");
    EXPECT_EQ(take_over(), "");
    EXPECT_EQ(drift(situation)->detail, "");

    EXPECT_EQ(give_back(), "");
    EXPECT_FALSE(fs::exists(fresh));
    EXPECT_EQ(core::read_text(shared), own);

    EXPECT_EQ(take_over(), "");
    for (const auto& path : {fresh, shared})
        core::write_text(path, core::read_text(path) + "# edited since\n");
    EXPECT_EQ(give_back(), "");
    EXPECT_FALSE(fs::exists(fresh)) << "nothing else was in it";
    EXPECT_EQ(
        core::read_text(shared),
        "- config:\n    providers:\n      other:\n        baseURL: x\n  id: llm-pi-ai\n- id: 7\n");
}

TEST_F(Dsh, NothingOfTheUserIsLost) {
    const std::string refused = " 不是合法的 YAML 列表，已中止写入以免覆盖原文件";
    const struct {
        const char* name;
        std::string text, message;
    } cases[] = {
        {"comments where nothing is ours", "# mine\n- id: x\n", ""},
        {"not a list", "a: 1\n", refused},
        {"a stray comma", "[{\"id\":\"x\"}],", refused},
        {"caught in the middle of an edit", "- id: [\n", refused},
        {"no mapping where the provider belongs", "- {id: llm-pi-ai, config: 5}\n",
         " 中 llm-pi-ai 的 config 不是映射，无法写入 ravo provider"},
        {"more than we can carry over", "- !own {a: 1}\n",
         "补丁文件含有无法保留的 YAML 内容，已中止写入"},
    };
    for (const auto& c : cases) {
        const auto path = profile("p", c.text);
        EXPECT_EQ(give_back(), "") << c.name;
        const bool names_file = c.message.starts_with(' ');
        EXPECT_EQ(take_over(), (names_file ? path.string() : "") + c.message) << c.name;
        EXPECT_EQ(core::read_text(path) == c.text, !c.message.empty()) << c.name;
        EXPECT_EQ(give_back(), "") << c.name;
        EXPECT_EQ(core::read_text(path), c.text) << c.name;
        EXPECT_EQ(files_beside(path), 0u) << c.name;
        fs::remove_all(path.parent_path());
    }
    const auto broken = profile("p", "- {id: llm-pi-ai, config: {providers: {ravo: {}}\n");
    EXPECT_EQ(give_back(), broken.string() + refused);
    fs::remove_all(broken.parent_path());

    const auto unreadable = profile("p", {}), other = profile("q", {});
    fs::create_directory(unreadable);
    EXPECT_EQ(take_over(), "目标路径是目录，拒绝替换 " + unreadable.string());
    EXPECT_NE(core::read_text(other), "");
    EXPECT_EQ(give_back(), "无法读取 " + unreadable.string());
    EXPECT_FALSE(fs::exists(other));
}

// Earlier versions kept no record. They copied the old text of a file to a name beside the file.
TEST_F(Dsh, ATakeoverOfAnEarlierVersionIsGivenBack) {
    const std::string own = "# mine\n- id: x\n";
    const auto path = profile("p", own);
    EXPECT_EQ(take_over(), "");
    core::write_text(path.string() + ".ravo-1790000000000.bak", own);
    core::write_text(path.string() + ".ravo-1790000000001.bak", core::read_text(path));
    fs::remove_all(path.parent_path() / "ravo-backup");
    fs::remove(path.parent_path() / "ravo-takeover-state.json");
    situation.config.gateway_client_api_key = "new";
    EXPECT_EQ(give_back(), "");
    EXPECT_EQ(core::read_text(path), own);
    EXPECT_EQ(files_beside(path), 0u);
}

TEST(DshPlace, FollowsTheVariable) {
    User user{"/home/u", {{"DSH_HOME", "  "}}};
    EXPECT_EQ(locate_dsh_home(user), "/home/u/.dsh");
    user.environment.set("DSH_HOME", "  /opt/dsh  ");
    EXPECT_EQ(locate_dsh_home(user), "/opt/dsh");
    EXPECT_EQ(locate_dsh_home(User()), ".dsh");
}

}  // namespace
}  // namespace ravo::takeover::dsh
