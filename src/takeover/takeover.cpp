#include "takeover/takeover.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/handed_out.hpp"
#include "takeover/profiles.hpp"
#include "takeover/ravo_skill.hpp"
#include "takeover/scripts.hpp"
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

std::vector<std::string> names_of(const HandedOut& given) {
    std::vector<std::string> names = given.cleared;
    for (const auto& [name, value] : given.variables) names.push_back(name);
    return names;
}

// Of a takeover by a version that kept no record.
bool lacks_record(const Situation& situation, const HandedOutValues& given) {
    return std::ranges::any_of(situation.config.agents_taken_over(),
                               [&](const auto& agent) { return !given.to(agent); });
}

// Whether another configuration has handed out this address. The user may have named a server of
// his own on this machine.
bool leads_to_another(const Situation& situation, const std::string& value) {
    if (HandedOutValues(situation.config_dir).name_address_in(value)) return false;
    return std::ranges::any_of(programs_on_path(situation.user), [&](const fs::path& folder) {
        return HandedOutValues(folder.parent_path()).name_address_in(value);
    });
}

bool files_belong_to_another(const Situation& situation, const AgentConfig& files) {
    const auto address = files.address(situation);
    return address && leads_to_another(situation, *address);
}

// Two profiles that start Codex have the same files.
Result<void> clear_files(const Situation& situation, std::string_view id) {
    const AgentConfig& own = files_of(situation.config_dir, id);
    const bool needed =
        std::ranges::any_of(situation.config.agents_taken_over(), [&](const auto& other) {
            return !core::equal_ignoring_case(other, id) &&
                   &files_of(situation.config_dir, other) == &own;
        });
    return needed || files_belong_to_another(situation, own) ? Result<void>()
                                                             : own.clear(situation);
}

}  // namespace

Result<AgentFilesLock> lock_agent_files(const fs::path& config_dir, const fs::path& home) {
    if (auto made = core::make_directories(config_dir); !made) return made.error();
    auto configuration = core::FileLock::acquire(config_dir / "takeover.lock");
    if (!configuration) return configuration.error();
    std::optional<core::FileLock> shared;
    if (std::error_code error; fs::is_directory(home, error)) {
        auto lock = core::FileLock::where_possible(home);
        if (!lock) return lock.error();
        shared = std::move(*lock);
    }
    return AgentFilesLock{std::move(*configuration), std::move(shared)};
}

Result<TakeoverProfile> apply_profile(Situation& situation, std::string_view id,
                                      TakeoverParts parts) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    const AgentConfig& own = files_of(situation.config_dir, id);
    // The variables lead other programs to the gateway, too: they wait until the agent can follow.
    if (auto possible = own.check(situation); !possible) return possible.error();

    HandedOut now;
    now.agent = profile->id;
    now.address = situation.config.listen_url();
    now.client_key = client_api_key_for_config(situation.config);
    if (parts.variables) {
        now.variables = resolve_env(situation.config, profile->env_vars);
        now.cleared = cleared_vars(*profile);
    }
    HandedOutValues given(situation.config_dir);
    const PickLine ours = written_by_takeovers(situation);
    const auto before = given.to(id) ? std::optional(*given.to(id)) : std::nullopt;
    std::vector<std::string> names = names_of(now);
    if (before)
        for (auto& name : names_of(*before)) names.push_back(std::move(name));
    // First the record: what it tells can be given back, also when a later step fails.
    given.remember(now);
    TerminalNeeds needs = given.needs_without(id);
    for (const auto& [name, value] : now.variables) needs.variables[name] = value;
    needs.cleared.insert(needs.cleared.end(), now.cleared.begin(), now.cleared.end());
    needs.programs_on_path = true;

    auto written = own.apply(situation);
    if (written) written = write_user_env(situation.user, names, needs, ours);
    if (!written) {
        if (before) {
            given.remember(*before);
        } else {
            (void)clear_files(situation, id);
            given.forget(id);
        }
        return written.error();
    }
    // The agent works without them.
    (void)write_cli_script(situation);
    if (parts.skill) (void)inject_ravo_skill(inject_targets_for_profile(*profile, situation.user));
    return profile;
}

Result<TakeoverProfile> release_profile(Situation& situation, std::string_view id) {
    auto profile = profile_to_use(situation, id);
    if (!profile) return profile;
    if (auto released = release_agent(situation, id); !released) return released.error();
    const bool last = std::ranges::all_of(
        situation.config.agents_taken_over(),
        [&](const auto& other) { return core::equal_ignoring_case(other, id); });
    if (last) remove_all_skills(situation);
    return profile;
}

const AgentConfig& files_of(const fs::path& config_dir, std::string_view id) {
    const auto profile = find_profile(config_dir, id);
    return config_of(id, profile ? profile->launch_command : std::nullopt);
}

Result<void> release_agent(Situation& situation, std::string_view id) {
    // Our lines may wait behind those of the other configuration: the record stays for them.
    if (belongs_to_another(situation, id)) return {};
    HandedOutValues given(situation.config_dir);
    std::vector<std::string> names;
    if (const auto* got = given.to(id))
        names = names_of(*got);
    else if (const auto profile = find_profile(situation.config_dir, id);
             profile && situation.config.is_taken_over(id))  // by a version that kept no record
        for (const auto& [name, value] : profile->env_vars) names.push_back(name);
    // Also without names: a program that was killed may have left something.
    auto unset = write_user_env(situation.user, names, given.needs_without(id),
                                written_by_takeovers(situation));
    if (names.empty()) unset = Result<void>();
    if (auto cleared = clear_files(situation, id); !cleared) return cleared;
    if (unset) given.forget(id);
    if (given.agents().empty()) remove_cli_script(situation.config_dir);
    return unset;
}

void remove_all_skills(const Situation& situation) {
    for (const auto& profile : all_profiles(situation.config_dir))
        (void)remove_ravo_skill(inject_targets_for_profile(profile, situation.user));
}

Result<Drift> probe_profile_drift(const Situation& situation, std::string_view id) {
    const auto profile = profile_to_use(situation, id);
    return profile ? files_of(situation.config_dir, id).drift(situation) : profile.error();
}

bool belongs_to_another(const Situation& situation, std::string_view id) {
    const HandedOutValues given(situation.config_dir);
    if (const auto* got = given.to(id))
        for (const auto& [name, value] : got->variables)
            if (mentions_address(value, got->address) &&
                leads_to_another(situation, read_user_env(situation.user, name).value_or("")))
                return true;
    return files_belong_to_another(situation, files_of(situation.config_dir, id));
}

PickLine written_by_takeovers(const Situation& situation) {
    HandedOutValues given(situation.config_dir);
    const bool by_look = lacks_record(situation, given);
    return [by_look, config = situation.config, given = std::move(given)](
               const std::string& name, const std::string& value) {
        return given.include(name, value) || (by_look && should_clear_takeover_env(config, value));
    };
}

bool leads_to_gateway(const settings::AppConfig& config, std::string_view value) {
    return std::ranges::any_of(
        std::array{config.client_host(), std::string("127.0.0.1"), std::string("localhost")},
        [&](const std::string& host) {
            return mentions_address(value, fmt::format("{}:{}", host, config.port));
        });
}

bool should_clear_takeover_env(const settings::AppConfig& config, std::string_view value) {
    if (value.empty()) return false;
    if (value == client_api_key_for_config(config) ||
        value == settings::default_gateway_client_api_key())
        return true;
    return std::ranges::any_of(config.port_candidates(), [&, at = config](auto port) mutable {
        at.port = port;
        return leads_to_gateway(at, value);
    });
}

}  // namespace ravo::takeover
