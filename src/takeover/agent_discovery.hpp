// Finds the coding agents on this machine: agents that the program knows, and commands that look
// like an agent.
//
// Each result holds all that a takeover needs, so that one click makes a profile from it. Nothing
// here writes files.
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
    std::map<std::string, std::string> env_vars;  // with placeholders, as in a profile
    std::vector<std::string> clear_vars;
    std::optional<std::string> warning;
    bool requires_path = false;  // the user must name the agent's folder to add the agent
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

// Returns all agents that the program knows. Those that are on this machine come first.
std::vector<DiscoveredAgent> known_agents(const std::filesystem::path& config_dir,
                                          const User& user);
// Returns the known agents that match a search text, and other commands that have the text in their
// names. A text of less than two bytes matches all known agents.
std::vector<DiscoveredAgent> discover_agents(const std::filesystem::path& config_dir,
                                             std::string_view query, const User& user);

// Makes a profile from a found agent. `folder` is the agent's settings folder or skill folder, if
// the user named one.
TakeoverProfile discovered_to_profile(const DiscoveredAgent& agent,
                                      const std::optional<std::string>& folder, const User& user);

}  // namespace ravo::takeover
