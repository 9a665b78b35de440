#include "takeover/client_environment.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "takeover/codex_config.hpp"
#include "takeover/profiles.hpp"
#include "takeover/shell_files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Result;
using Variables = std::map<std::string, std::string>;

// Claude Code warns when one of these is set beside ANTHROPIC_AUTH_TOKEN.
const std::vector<std::string> kOtherClaudeKeys{"ANTHROPIC_API_KEY", "CLAUDE_CODE_API_KEY"};

Variables claude_vars(const settings::AppConfig& config) {
    return {{"ANTHROPIC_AUTH_TOKEN", client_api_key_for_config(config)},
            {"ANTHROPIC_BASE_URL", config.listen_url()}};
}

Variables codex_vars(const settings::AppConfig& config) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(config);
    return {{"CODEX_API_KEY", gateway.client_key},
            {"OPENAI_API_BASE", gateway.openai_base},
            {"OPENAI_API_KEY", gateway.client_key},
            {"OPENAI_BASE_URL", gateway.openai_base}};
}

// Some agent that is taken over relies on the OPENAI_* variables.
bool openai_takeover_active(const Situation& situation) {
    if (situation.config.is_taken_over("codex")) return true;
    const Variables wanted = codex_vars(situation.config);
    return std::ranges::any_of(situation.config.active_takeover_ids, [&](const auto& id) {
        const auto profile = find_profile(situation.config_dir, id);
        return profile && std::ranges::any_of(wanted, [&](const auto& variable) {
                   return std::ranges::any_of(profile->env_vars, [&](const auto& written) {
                       return core::equal_ignoring_case(written.first, variable.first);
                   });
               });
    });
}

// What a program started now would see, as far as we know.
std::string effective_env_value(const User& user, const std::string& name) {
    const auto value = user.environment.get(name);
    if (value && !value->empty() && core::is_utf8(*value)) return *value;
    return core::to_utf8(read_user_env(user, name).value_or(""));
}

std::string mask_env_value(std::string_view name, const std::string& value) {
    if (value.empty()) return "未设置";
    return core::contains_any(name, {"KEY", "TOKEN"}) ? core::mask_secret(value) : value;
}

bool urls_point_to_gateway(std::string_view url, std::string_view gateway_url) {
    const std::string address = core::ascii_lower(core::trim_end(core::trim(url), '/'));
    const std::string gateway = core::ascii_lower(core::trim_end(core::trim(gateway_url), '/'));
    if (address.empty() || gateway.empty()) return false;
    return address == gateway || address.starts_with(gateway + "/");
}

std::vector<std::string> missing_from(const Variables& wanted, const User& user) {
    std::vector<std::string> missing;
    for (const auto& [name, value] : wanted)
        if (effective_env_value(user, name) != value) missing.push_back(name);
    return missing;
}

ClientEnvStatus claude_status(const Situation& situation) {
    const bool active = situation.config.is_taken_over("claude-code");
    const auto value = [&](const std::string& name) {
        return effective_env_value(situation.user, name);
    };
    ClientEnvStatus status;
    status.client = "Claude Code";
    for (const std::string name :
         {"ANTHROPIC_BASE_URL", "ANTHROPIC_AUTH_TOKEN", "ANTHROPIC_API_KEY", "CLAUDE_CODE_API_KEY"})
        status.variables[name] = mask_env_value(name, value(name));
    if (!active) {
        if (urls_point_to_gateway(value("ANTHROPIC_BASE_URL"), situation.config.listen_url()))
            status.issues.push_back(
                "检测到残留 ANTHROPIC_BASE_URL 指向本机网关，可点「修复」或对 Claude "
                "点「接管/取消」清理");
        status.note = "未接管：保留你原有的 Anthropic 环境变量";
        return status;
    }
    if (!value("ANTHROPIC_AUTH_TOKEN").empty()) {
        if (!value("ANTHROPIC_API_KEY").empty())
            status.issues.push_back(
                "同时设置了 ANTHROPIC_AUTH_TOKEN 与 ANTHROPIC_API_KEY，Claude Code 会报警");
        if (!value("CLAUDE_CODE_API_KEY").empty())
            status.issues.push_back(
                "同时设置了 ANTHROPIC_AUTH_TOKEN 与 CLAUDE_CODE_API_KEY，建议仅保留 AUTH_TOKEN");
    }
    status.missing = missing_from(claude_vars(situation.config), situation.user);
    status.configured = status.missing.empty();
    status.note = "仅使用 ANTHROPIC_AUTH_TOKEN 接管，请新开终端后生效";
    return status;
}

std::string codex_note(const codex::ConfigStatus& file, bool openai, bool enabled) {
    if (!openai) return "未接管 OpenAI 兼容客户端：不会改写 OPENAI_*，OpenCode 等可直连原服务";
    if (!enabled) return "已有 Agent 使用 OPENAI_* 指向网关（非 Codex）；这是预期行为";
    if (file.configured && file.auth_exists)
        return "Codex 以 ~/.codex/config.toml（model_providers.ravo / "
               "responses）为准；接管后请新开终端";
    if (file.openai_base_url) return "config.toml 中网关地址或 wire_api 不一致，请点「修复」";
    return "需写入 ~/.codex/config.toml（model_providers），请点「接管」";
}

ClientEnvStatus codex_status(const Situation& situation) {
    const bool enabled = situation.config.is_taken_over("codex");
    const bool openai = openai_takeover_active(situation);
    const codex::ConfigStatus file = codex::status(situation.config, situation.user);
    const Variables wanted = codex_vars(situation.config);
    ClientEnvStatus status;
    status.client = "Codex";
    for (const auto& [name, value] : wanted)
        status.variables[name] = mask_env_value(name, effective_env_value(situation.user, name));
    status.variables["CODEX_CONFIG"] = file.openai_base_url.value_or("未写入");
    if (file.model) status.variables["CODEX_MODEL"] = *file.model;

    if (enabled && !file.configured)
        status.issues.push_back(
            "Codex config.toml 未正确指向本地网关（需 model_providers.ravo + wire_api=responses）");
    if (!openai)
        for (const std::string name : {"OPENAI_BASE_URL", "OPENAI_API_BASE"})
            if (urls_point_to_gateway(effective_env_value(situation.user, name),
                                      situation.config.listen_url()))
                status.issues.push_back(fmt::format(
                    "检测到残留 {} 指向本机网关，可能影响 OpenCode；可点「修复」清理", name));
    status.note = codex_note(file, openai, enabled);
    // The variables only stand in for a configuration that is not there.
    if (enabled && !(file.configured && file.auth_exists))
        status.missing = missing_from(wanted, situation.user);
    status.configured = enabled && openai && file.configured && status.missing.empty();
    return status;
}

std::string launch_script(const settings::AppConfig& config, std::string_view program) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(config);
    return fmt::format(
        "#!/bin/sh\n"
        "export ANTHROPIC_BASE_URL={0}\n"
        "export ANTHROPIC_AUTH_TOKEN={1}\n"
        "export ANTHROPIC_API_KEY=\n"
        "export CLAUDE_CODE_API_KEY=\n"
        "export OPENAI_BASE_URL={2}\n"
        "export OPENAI_API_BASE={2}\n"
        "export OPENAI_API_KEY={1}\n"
        "exec {3} \"$@\"\n",
        shell_quoted(config.listen_url()), shell_quoted(gateway.client_key),
        shell_quoted(gateway.openai_base), program);
}

}  // namespace

ClientsEnvStatus status(const Situation& situation) {
    ClientsEnvStatus status;
    status.listen_url = situation.config.listen_url();
    status.claude = claude_status(situation);
    status.codex = codex_status(situation);
    status.has_issues = !status.claude.issues.empty() || !status.codex.issues.empty();
    return status;
}

Result<void> install_for(Situation& situation, std::string_view client) {
    const std::string name = core::ascii_lower(core::trim(client));
    if (name == "claude" || name == "all")
        return set_user_env(situation.user, claude_vars(situation.config), kOtherClaudeKeys);
    if (name != "codex")
        return core::Error{fmt::format("未知的接管目标「{}」；可用值：claude / codex / all", name)};
    if (auto possible = codex::check(situation); !possible) return possible;
    if (auto set = set_user_env(situation.user, codex_vars(situation.config)); !set) return set;
    return codex::apply(situation);
}

Result<void> uninstall_for(Situation& situation, std::string_view client) {
    const std::string name = core::ascii_lower(core::trim(client));
    std::vector<std::string> names;
    if (name != "claude")
        for (const auto& [variable, value] : codex_vars(situation.config))
            names.push_back(variable);
    if (name != "codex") {
        for (const auto& [variable, value] : claude_vars(situation.config))
            names.push_back(variable);
        names.insert(names.end(), kOtherClaudeKeys.begin(), kOtherClaudeKeys.end());
    }
    const auto unset = unset_user_env(situation.user, names, [&](const auto&, const auto& value) {
        return should_clear_takeover_env(situation.config, value);
    });
    // The terminal that started us may still have what its file no longer says.
    for (const auto& variable : names)
        if (should_clear_takeover_env(situation.config,
                                      situation.user.environment.get(variable).value_or("")))
            situation.user.environment.remove(variable);
    if (name == "all" || name == "codex")
        if (auto cleared = codex::clear(situation); !cleared) return cleared;
    return unset;
}

void apply_active_profiles(Situation& situation) {
    for (const auto& id : situation.config.active_takeover_ids)
        if (auto applied = apply_profile(situation, id); !applied)
            core::log::warning("takeover not applied",
                               {{"profile", id}, {"error", applied.error().chain()}});
}

void repair(Situation& situation) {
    apply_active_profiles(situation);
    if (situation.config.is_taken_over("claude-code"))
        (void)unset_user_env(situation.user, kOtherClaudeKeys);
    if (!openai_takeover_active(situation)) (void)uninstall_for(situation, "codex");
}

void clear_active_env_writes(Situation& situation) {
    for (const auto& id : situation.config.active_takeover_ids)
        if (auto released = release_profile(situation, id); !released)
            core::log::warning("takeover not released",
                               {{"profile", id}, {"error", released.error().chain()}});
    if (auto removed = uninstall_for(situation, "all"); !removed)
        core::log::warning("client environment not removed", {{"error", removed.error().chain()}});
}

Result<void> write_launch_scripts(Situation& situation) {
    const auto path = [&](std::string_view program) {
        return situation.config_dir / launch_script_basename(program);
    };
    const auto before = core::read_file(path("claude"));
    if (before && *before != launch_script(situation.config, "claude"))
        apply_active_profiles(situation);
    for (const std::string program : {"claude", "codex"}) {
        const std::string text = launch_script(situation.config, program);
        if (auto written = core::replace_file(path(program), text); !written) return written;
        std::error_code error;
        fs::permissions(path(program), fs::perms::owner_all, error);
        if (error) return core::system_error(error.value());
    }
    if (!situation.config.is_taken_over("codex")) return {};
    return codex::apply(situation);
}

std::string launch_script_basename(std::string_view client) {
    return core::ascii_lower(client) + "-ravo.sh";
}

}  // namespace ravo::takeover
