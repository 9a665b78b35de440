#include "takeover/profile_view.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::takeover;

TEST(ProfileView, TellsWhatPagesShow) {
    const core::TempDir home(core::memory_folder());
    const User user{home.path(), {{"PATH", "/nowhere"}}};
    core::write_text(home / ".my/skills/one/SKILL.md", "");
    TakeoverProfile profile;
    profile.id = "My-Agent";
    profile.name = "Mine";
    profile.protocol = "openai";
    profile.env_vars = {{"MY_URL", "{openai_base}"}};
    profile.settings_dirs = {"~/.my"};
    settings::AppConfig config;
    config.active_takeover_ids = {"my-agent"};

    const std::string settings = (home / ".my").string();
    EXPECT_EQ(
        core::write_json(profile_view(profile, config, user)),
        R"({"id":"My-Agent","name":"Mine","vendor":"","description":"","protocol":"openai",)"
        R"("configured":true,"cli_detected":false,"settings_detected":true,"discovered":true,)"
        R"("skills_detected":true,"settings_path":")" +
            settings +
            R"(","cli_path":null,"env_preview":{"MY_URL":"http://127.0.0.1:8787/v1"},)"
            R"("env_vars":{"MY_URL":"{openai_base}"},"clear_vars":[],"settings_dirs":["~/.my"],)"
            R"("skill_dirs":[],"launch_command":null,"builtin":false,"can_delete":true,)"
            R"("skills_count":1,"plugins_count":0})");
    EXPECT_EQ(list_profile_views(home / "config", config, user).size(), builtin_profiles().size());
}
