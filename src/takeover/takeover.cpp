#include "takeover/takeover.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/codex_config.hpp"
#include "takeover/profiles.hpp"
#include "takeover/shell_files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Result;

Result<TakeoverProfile> profile_to_use(const Situation& situation, std::string_view id) {
    auto profile = find_profile(situation.config_dir, id);
    if (!profile) return core::Error{fmt::format("未找到接管模板：{}", id)};
    return std::move(*profile);
}

ConfigKind config_kind(const TakeoverProfile& profile) {
    if (const auto* adapter = by_id(profile.id)) return adapter->config_kind;
    return profile.launch_command == "codex" ? ConfigKind::CodexToml : ConfigKind::UserEnv;
}

// The part of a takeover that the agent's own files need.
Result<void> write_config(const Situation& situation, ConfigKind kind) {
    switch (kind) {
        case ConfigKind::UserEnv:
            return {};
        case ConfigKind::CodexToml: {
            const auto written =
                apply_codex_config(situation.config, situation.user, situation.clock);
            return written ? Result<void>() : written.error();
        }
        default:
            return core::Error{"此版本尚不支持接管该 Agent"};
    }
}

Result<void> clear_config(const Situation& situation, ConfigKind kind) {
    if (kind != ConfigKind::CodexToml) return {};
    return clear_ravo_codex_overrides(situation.config, situation.user);
}

}  // namespace

Result<core::FileLock> lock_agent_files(const fs::path& config_dir) {
    if (auto made = core::make_directories(config_dir); !made) return made.error();
    return core::FileLock::acquire(config_dir / "takeover.lock");
}

Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    const auto variables = resolve_env(situation.config, profile->env_vars);
    if (variables.empty())
        (void)unset_user_env(situation.user, profile->clear_vars);
    else if (auto set = set_user_env(situation.user, variables, profile->clear_vars); !set)
        return set.error();
    if (auto written = write_config(situation, config_kind(*profile)); !written)
        return written.error();
    return profile;
}

Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    // The takeover removed what stood in clear_vars: what is there now, the user put there.
    std::vector<std::string> names = profile->clear_vars;
    for (const auto& [name, value] : profile->env_vars) names.push_back(name);
    const auto unset = unset_user_env(situation.user, names,
                                      [&](const std::string& name, const std::string& value) {
                                          return profile->env_vars.contains(name) ||
                                                 should_clear_takeover_env(situation.config, value);
                                      });
    if (auto cleared = clear_config(situation, config_kind(*profile)); !cleared)
        return cleared.error();
    if (!unset) return unset.error();
    return profile;
}

bool should_clear_takeover_env(const core::AppConfig& config, std::string_view value) {
    if (value.empty()) return false;
    if (value == client_api_key_for_config(config) ||
        value == core::default_gateway_client_api_key())
        return true;
    return core::contains_any(core::ascii_lower(value),
                              {core::ascii_lower(config.listen_url()), "127.0.0.1:", "localhost:"});
}

}  // namespace ravo::takeover
