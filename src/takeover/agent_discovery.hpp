// Which coding agents are on this machine: those that the program knows, and commands that look
// like one.
//
// Each is found together with what it takes to take it over, so that it becomes a profile with one
// click. Nothing here writes anything.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/record.hpp"
#include "takeover/profiles.hpp"

namespace ravo::takeover {

struct DiscoveredAgent {
    std::string id;
    std::string name;
    std::string vendor;
    std::string protocol;
    std::string confidence;      // "high" or "low"
    bool already_added = false;  // there is a profile with this id
    std::optional<std::string> cli_path;
    std::optional<std::string> settings_path;
    std::vector<std::string> skill_dirs;
    std::optional<std::string> launch_command;
    std::vector<std::string> hit_reasons;
    std::map<std::string, std::string> env_vars;  // as in a profile
    std::vector<std::string> clear_vars;
    std::optional<std::string> warning;
    bool requires_path = false;  // the user has to name a folder of the agent to add it
    std::vector<std::string> writable_fields;
    std::string config_note;

    static constexpr std::string_view record_name = "DiscoveredAgent";
    static constexpr auto fields = core::Fields{
        core::required("id", &DiscoveredAgent::id),
        core::required("name", &DiscoveredAgent::name),
        core::required("vendor", &DiscoveredAgent::vendor),
        core::required("protocol", &DiscoveredAgent::protocol),
        core::required("confidence", &DiscoveredAgent::confidence),
        core::required("already_added", &DiscoveredAgent::already_added),
        core::required("cli_path", &DiscoveredAgent::cli_path),
        core::required("settings_path", &DiscoveredAgent::settings_path),
        core::required("skill_dirs", &DiscoveredAgent::skill_dirs),
        core::required("launch_command", &DiscoveredAgent::launch_command),
        core::required("hit_reasons", &DiscoveredAgent::hit_reasons),
        core::required("env_vars", &DiscoveredAgent::env_vars),
        core::required("clear_vars", &DiscoveredAgent::clear_vars),
        core::required("warning", &DiscoveredAgent::warning),
        core::required("requires_path", &DiscoveredAgent::requires_path),
        core::required("writable_fields", &DiscoveredAgent::writable_fields),
        core::required("config_note", &DiscoveredAgent::config_note),
    };
};

// All agents of the table, those that were found first.
std::vector<DiscoveredAgent> known_agents(const std::filesystem::path& config_dir,
                                          const User& user);
// Those that a search text means, and commands with this text in their name. Less than two bytes
// mean all known agents.
std::vector<DiscoveredAgent> discover_agents(const std::filesystem::path& config_dir,
                                             std::string_view query, const User& user);

// `folder` is the agent's settings folder or its skill folder, when the user named one.
TakeoverProfile discovered_to_profile(const DiscoveredAgent& agent,
                                      const std::optional<std::string>& folder, const User& user);

}  // namespace ravo::takeover
