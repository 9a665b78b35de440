#include "takeover/handed_out.hpp"

#include <algorithm>

#include "core/store.hpp"
#include "takeover/scripts.hpp"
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

TerminalNeeds HandedOutValues::needs_without(std::string_view agent) const {
    TerminalNeeds needs;
    needs.programs = programs_dir(file_.parent_path());
    for (const auto& given : agents_) {
        if (core::equal_ignoring_case(given.agent, agent)) continue;
        needs.variables.insert(given.variables.begin(), given.variables.end());
        needs.cleared.insert(needs.cleared.end(), given.cleared.begin(), given.cleared.end());
        needs.programs_on_path = true;
    }
    return needs;
}

bool HandedOutValues::include(const std::string& name, std::string_view value) const {
    if (value.empty()) return false;
    const auto is_from = [&](const HandedOut& given) {
        const auto variable = given.variables.find(name);
        return (value == given.client_key && value != settings::default_gateway_client_api_key()) ||
               (variable != given.variables.end() && value == variable->second);
    };
    return std::ranges::any_of(agents_, is_from) || name_address_in(value);
}

bool HandedOutValues::name_address_in(std::string_view value) const {
    const auto leads_to = [&](const std::string& address) {
        return mentions_address(value, address);
    };
    return std::ranges::any_of(agents_, [&](const HandedOut& given) {
        return leads_to(given.address) || std::ranges::any_of(given.earlier_addresses, leads_to);
    });
}

void HandedOutValues::remember(HandedOut given) {
    constexpr std::size_t kKeptAddresses = 4;
    if (const auto* before = to(given.agent); before && given.earlier_addresses.empty()) {
        auto& earlier = given.earlier_addresses = before->earlier_addresses;
        std::erase(earlier, before->address);
        earlier.insert(earlier.begin(), before->address);
        if (earlier.size() > kKeptAddresses) earlier.resize(kKeptAddresses);
    }
    std::erase_if(agents_, [&](const HandedOut& earlier) {
        return core::equal_ignoring_case(earlier.agent, given.agent);
    });
    agents_.push_back(std::move(given));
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
