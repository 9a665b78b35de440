#include "takeover/handed_out.hpp"

#include <algorithm>

#include "core/store.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover {

HandedOutValues::HandedOutValues(const std::filesystem::path& config_dir)
    : file_(config_dir / "handed-out.json"),
      agents_(core::load_store<std::vector<HandedOut>>(
          file_, {"handed out values not read", "handed out values not understood"})) {}

std::vector<std::string> HandedOutValues::agents() const {
    std::vector<std::string> agents;
    for (const auto& given : agents_) agents.push_back(given.agent);
    return agents;
}

const HandedOut* HandedOutValues::to(std::string_view agent) const {
    const auto found = std::ranges::find_if(agents_, [&](const HandedOut& given) {
        return core::equal_ignoring_case(given.agent, agent);
    });
    return found == agents_.end() ? nullptr : &*found;
}

bool HandedOutValues::is_current(std::string_view agent, const settings::AppConfig& config) const {
    const HandedOut* given = to(agent);
    return given && given->address == config.listen_url() &&
           given->client_key == client_api_key_for_config(config);
}

std::map<std::string, std::string> HandedOutValues::to_others(
    const std::vector<std::string>& agents) const {
    std::map<std::string, std::string> variables;
    for (const auto& given : agents_)
        if (!core::lists_ignoring_case(agents, given.agent))
            variables.insert(given.variables.begin(), given.variables.end());
    return variables;
}

bool HandedOutValues::include(const std::string& name, std::string_view value) const {
    return !value.empty() && std::ranges::any_of(agents_, [&](const HandedOut& given) {
        const auto variable = given.variables.find(name);
        return value == given.client_key || mentions_address(value, given.address) ||
               (variable != given.variables.end() && value == variable->second);
    });
}

void HandedOutValues::remember(std::string_view agent, const settings::AppConfig& config,
                               std::map<std::string, std::string> variables) {
    std::erase_if(agents_, [&](const HandedOut& given) {
        return core::equal_ignoring_case(given.agent, agent);
    });
    agents_.push_back({std::string(agent), config.listen_url(), client_api_key_for_config(config),
                       std::move(variables)});
    save();
}

void HandedOutValues::forget(std::string_view agent) {
    if (!to(agent)) return;
    std::erase_if(agents_, [&](const HandedOut& given) {
        return core::equal_ignoring_case(given.agent, agent);
    });
    save();
}

void HandedOutValues::save() const {
    if (const auto saved = core::save_store(file_, agents_); !saved)
        core::log::warning("handed out values not saved", {{"error", saved.error().chain()}});
}

}  // namespace ravo::takeover
