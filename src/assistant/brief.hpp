// What the model is told about this machine before it is asked, so that it doesn't guess: agents
// and skills, how the gateway is doing, and which skills fit the question.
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
    settings::ProviderConfig provider;                // the one that answers
    std::optional<policy::TrafficStatsView> traffic;  // of the gateway that answers
};
std::string gateway_facts_block(bool zh, const GatewayFacts& facts);

// Empty when no skill fits.
std::string skill_hints_for_ask(bool zh, std::string_view ask,
                                const std::vector<skills::LocalSkillView>& skills,
                                const skills::StorePaths& paths);

}  // namespace ravo::assistant
