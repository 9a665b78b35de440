// Writes what the model has to know about this machine, so that it doesn't guess: the agents and
// skills, the state of the gateway, and the skills that fit the question.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "gateway/policy/traffic_stats.hpp"
#include "settings/config.hpp"
#include "skills/hub.hpp"

namespace ravo::assistant {

struct LocalFacts {
    std::vector<std::string> taken_over;  // ids of agents
    std::vector<skills::LocalSkillView> skills;
    std::vector<std::string> repos;
};
std::string assistant_brief(bool zh, const LocalFacts& facts);

struct GatewayFacts {
    std::string listen;
    std::string log_file;
    std::vector<settings::ProviderConfig> providers;
    settings::ProviderConfig provider;                // the active provider
    std::optional<policy::TrafficStatsView> traffic;  // unset when the gateway sends no figures
};
std::string gateway_facts_block(bool zh, const GatewayFacts& facts);

// Returns an empty text when no skill fits the question.
std::string skill_hints_for_ask(bool zh, std::string_view ask,
                                const std::vector<skills::LocalSkillView>& skills,
                                const skills::StorePaths& paths);

}  // namespace ravo::assistant
