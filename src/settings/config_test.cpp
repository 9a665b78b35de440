#include "settings/config.hpp"

#include <gtest/gtest.h>

#include "core/record_views.hpp"
#include "core/testing.hpp"
#include "core/text.hpp"
#include "core/toml.hpp"

namespace ravo::settings {
namespace {

constexpr std::string_view kSmallest =
    "host = \"127.0.0.1\"\nport = 8787\nfailover_enabled = true\nproviders = []\n"
    "autostart = false\n";

TEST(AppConfig, TheSmallestFileIsTheDefaultRecord) {
    const auto read = core::read_toml<AppConfig>(kSmallest);
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(core::write_json(*read), core::write_json(AppConfig{}));
    EXPECT_EQ(core::write_toml(*read), core::write_toml(AppConfig{}));
}

TEST(AppConfig, SurvivesItsToml) {
    AppConfig config;
    config.providers = {new_provider("n", "v", "https://x.example/v1///", "k", "m")};
    config.providers[0].last_checked_at = core::parse_time("2026-01-05T09:30:00.125Z");
    config.active_provider_id = config.providers[0].id;
    config.upstream_retry_budget_ms = 90000;
    config.overlay.opacity = 1;
    config.workspace_rules.doc_habits = {{false, "a \"b\".md", "备注"}};
    const std::string text = core::write_toml(config);
    const auto read = core::read_toml<AppConfig>(text);
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_EQ(core::write_json(*read), core::write_json(config));
    EXPECT_EQ(read->providers[0].base_url, "https://x.example/v1");
    EXPECT_LT(text.find("experimental_free_auto_rotate"), text.find("[[providers]]"));
    EXPECT_LT(text.find("docs_enabled"), text.find("[[workspace_rules.doc_habits]]"));
    EXPECT_EQ(text.find("upstream_retry_single_ms"), std::string::npos);
}

// A setting can have three defaults: for a table without the setting, for a missing table, and for
// a new record.
TEST(AppConfig, DefaultsDifferByWhatIsMissing) {
    const auto read = core::read_toml<AppConfig>(
        "host = \"\"\nport = 1\nfailover_enabled = false\nautostart = false\n"
        "port_fallback_ports = []\ngateway_client_api_key = \"\"\n"
        "quit_behavior = { exit_only = {} }\n"
        "[[providers]]\nid = \"a\"\nname = \"\"\nprovider = \"\"\nbase_url = \"\"\napi_key = \"\"\n"
        "model_name = \"\"\nenabled = true\nstatus = \"Unknown\"\nprotocol = \"OpenAI\"\n"
        "[overlay]\nopacity = 1\n[workspace_rules]\n");
    ASSERT_TRUE(read) << read.error().message;
    EXPECT_TRUE(read->port_fallback_ports.empty());
    EXPECT_EQ(read->gateway_client_api_key, "");
    EXPECT_EQ(read->quit_behavior, QuitBehavior::ExitOnly);
    EXPECT_FALSE(read->providers[0].tool_text_retry_enabled) << "this costs requests";
    EXPECT_EQ(read->overlay.opacity, 1.0);
    EXPECT_EQ(read->overlay.height, 168.0);
    EXPECT_EQ(read->workspace_rules.rules_text, "");
    EXPECT_TRUE(read->workspace_rules.doc_habits.empty());
    EXPECT_TRUE(read->workspace_rules.docs_enabled);
    EXPECT_EQ(AppConfig{}.workspace_rules.rules_text.size(), 386u);
    EXPECT_EQ(kBuiltinDocTemplate.size(), 423u);
}

TEST(AppConfig, RefusesWhatItCannotHold) {
    const struct {
        const char *from, *to, *message;
    } cases[] = {
        {"autostart = false", "", "missing field `autostart`"},
        {"host = \"127.0.0.1\"\nport = 8787", "Host = \"x\"", "missing field `host`"},
        {"8787", "70000", "invalid value: integer `70000`, expected u16"},
        {"autostart = false", "autostart = false\nquit_behavior = \"Stop_all\"",
         "unknown variant `Stop_all`, expected one of `exit_only`, `stop_gateway`, `stop_all`"},
        {"autostart = false", "autostart = false\nlog_retention_days = -1",
         "invalid value: integer `-1`, expected u32"},
    };
    for (const auto& c : cases) {
        const auto read =
            core::read_toml<AppConfig>(core::replace_all(std::string(kSmallest), c.from, c.to));
        ASSERT_FALSE(read) << c.message;
        EXPECT_EQ(read.error().message, c.message);
    }
}

TEST(AppConfig, TellsWhereItListens) {
    const struct {
        const char* host;
        bool lan;
        const char *bind, *client;
        bool shared;
    } cases[] = {
        {"127.0.0.1", false, "127.0.0.1", "127.0.0.1", false},
        {"192.168.1.20", true, "0.0.0.0", "127.0.0.1", true},
        {"0.0.0.0", false, "0.0.0.0", "127.0.0.1", true},
        {"", false, "127.0.0.1", "127.0.0.1", false},
        {"192.168.1.20", false, "192.168.1.20", "192.168.1.20", true},
        {" LocalHost ", false, " LocalHost ", " LocalHost ", false},
        {"127.0.0.2", false, "127.0.0.2", "127.0.0.2", true},
    };
    for (const auto& c : cases) {
        AppConfig config;
        config.host = c.host;
        config.allow_lan_access = c.lan;
        EXPECT_EQ(config.bind_host(), c.bind);
        EXPECT_EQ(config.client_host(), c.client);
        EXPECT_EQ(config.binds_non_loopback(), c.shared) << c.host;
    }
    AppConfig config;
    EXPECT_EQ(config.listen_url(), "http://127.0.0.1:8787");
    for (const char* own :
         {"http://127.0.0.1:8787/v1", "https://a:b@LocalHost:8787", "http://[::1]:8787/"})
        EXPECT_TRUE(config.leads_back(own)) << own;
    for (const char* other :
         {"http://127.0.0.1:8788/v1", "http://192.168.1.20:8787", "http://localhost", ""})
        EXPECT_FALSE(config.leads_back(other)) << other;
    config.port = 9878;
    config.port_fallback_ports = {9878, 18887, 9878};
    EXPECT_EQ(config.port_candidates(), (std::vector<std::uint16_t>{9878, 18887}));
    config.port_fallback_enabled = false;
    EXPECT_EQ(config.port_candidates().size(), 1u);
}

TEST(AppConfig, TheOldSwitchesFollowTheListOfAgents) {
    using Agents = std::vector<std::string>;
    AppConfig config;
    config.set_taken_over("codex", true);
    config.set_taken_over("Codex", true);
    EXPECT_EQ(config.active_takeover_ids, Agents{"codex"});
    EXPECT_TRUE(config.codex_takeover_enabled);
    config.set_taken_over("CODEX", false);
    EXPECT_FALSE(config.codex_takeover_enabled);
    EXPECT_FALSE(config.is_taken_over("codex"));

    const struct {
        bool claude, codex, automatic;
        Agents agents;
    } cases[] = {{true, true, false, {"claude-code", "codex"}},
                 {false, true, true, {"codex", "claude-code"}},
                 {false, false, true, {"claude-code"}},
                 {false, false, false, {}}};
    for (const auto& c : cases) {
        AppConfig old;
        old.claude_takeover_enabled = c.claude;
        old.codex_takeover_enabled = c.codex;
        old.auto_takeover_enabled = c.automatic;
        EXPECT_EQ(old.agents_taken_over(), c.agents);
        old.set_taken_over("mine", true);
        EXPECT_EQ(old.active_takeover_ids.size(), c.agents.size() + 1) << "none is forgotten";
        EXPECT_FALSE(old.auto_takeover_enabled);
        EXPECT_EQ(old.codex_takeover_enabled, c.codex);
    }
}

TEST(Provider, IsOfferedUnderItsAliasOrTheCommonName) {
    ProviderConfig provider;
    EXPECT_EQ(public_model_id(provider), "kotai");
    provider.model_alias = "  ";
    EXPECT_EQ(public_model_id(provider), "kotai");
    provider.model_alias = " fast ";
    EXPECT_EQ(public_model_id(provider), "fast");
}

TEST(WorkspaceRules, NormalizeFoldsOldFormsIntoTheHabits) {
    const struct {
        const char *before, *after;
    } cases[] = {
        {R"({})", R"([[true,"AGENTS.md"],[true,"docs/MAP.md"]])"},
        {R"({"doc_habits":[{"path":" "}]})", R"([[true,"AGENTS.md"],[true,"docs/MAP.md"]])"},
        {R"({"map_doc_enabled":true,"doc_habits":[{"path":"x"}]})",
         R"([[false,"AGENTS.md"],[true,"x"],[true,"docs/MAP.md"]])"},
        {R"({"map_doc_enabled":true,"map_doc_path":" Docs/Map.md ",
             "doc_habits":[{"path":"docs/map.md","enabled":false}]})",
         R"([[false,"AGENTS.md"],[true,"docs/map.md"]])"},
        {R"({"map_doc_path":"notes.md"})", R"([[false,"AGENTS.md"],[false,"notes.md"]])"},
        {R"({"doc_habits":[["","a"],["","b"]]})", "not read"},
        {R"({"doc_habits":[{"path":"a"},{"path":"b"},{"path":"  agents.MD ","enabled":false}]})",
         R"([[false,"agents.MD"],[true,"a"],[true,"b"]])"},
    };
    for (const auto& c : cases) {
        auto rules = core::from_value<WorkspaceRules>(core::parsed(c.before));
        if (!rules) {
            EXPECT_STREQ(c.after, "not read");
            continue;
        }
        rules->normalize();
        json::array habits;
        for (const auto& habit : rules->doc_habits)
            habits.push_back(json::array{habit.enabled, habit.path});
        EXPECT_EQ(core::write_compact(habits), c.after) << c.before;
        const std::string once = core::write_json(*rules);
        rules->normalize();
        EXPECT_EQ(core::write_json(*rules), once);
    }
    WorkspaceRules rules;
    rules.inject_template = "\n" + std::string(kBuiltinDocTemplate) + " ";
    rules.normalize();
    EXPECT_EQ(rules.inject_template, "");
    EXPECT_EQ(core::from_value<WorkspaceRules>(
                  core::parsed(R"({"notify_webhook":"a","dingtalk_webhook":"b"})"))
                  .error()
                  .message,
              "duplicate field `notify_webhook`");
}

TEST(OverlayPatch, ChangesWhatItNamesAndNothingElse) {
    using Patch = core::Changes<OverlayConfig>;
    const auto patch = core::from_value<Patch>(
        core::parsed(R"({"opacity":1,"x":null,"pet_roam":false,"other":{}})"));
    ASSERT_TRUE(patch) << patch.error().message;
    OverlayConfig then;
    ASSERT_TRUE(patch->apply_to(then));
    EXPECT_EQ(then.opacity, 1.0);
    EXPECT_FALSE(then.pet_roam);
    EXPECT_EQ(then.x, -1);
    EXPECT_EQ(then.height, 168.0);
    EXPECT_EQ(core::from_value<Patch>(core::parsed(R"({"x":10.5})")).error().message,
              "invalid type: floating point `10.5`, expected i32");
    EXPECT_FALSE(core::from_value<Patch>(core::parsed("3")));
    EXPECT_EQ(core::from_value<Patch>(core::parsed("[true,0.4]"))->given.at("opacity"), 0.4);
    EXPECT_EQ(validate_overlay_config(0.05, 1, 1), "立绘不透明度需在 0.1~1.0 之间");
    EXPECT_EQ(validate_overlay_config(0.5, 100, 168), "悬浮窗尺寸超出合理范围");
    EXPECT_FALSE(validate_overlay_config(0.1, 800, 40));
}

}  // namespace
}  // namespace ravo::settings
