// What agents were last given: the gateway's address and key, and the variables that carry them.
//
// "handed-out.json" in the configuration directory has one entry for each agent that really got
// them. So an agent whose files could not be written is known by its old address, and values are
// known as ours when address and key have changed since. Nothing else proves that a value is ours:
// other configurations on this machine have the same ports and the same built-in key. Hold
// lock_agent_files() while you change it.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "settings/config.hpp"
#include "takeover/shell_files.hpp"

namespace ravo::takeover {

struct HandedOut {
    std::string agent;  // the id of its profile
    std::string address;
    std::string client_key;
    std::map<std::string, std::string> variables;
    std::vector<std::string> cleared;  // variables that it must not see
    // It may still have one of these: a takeover can end half-way.
    std::vector<std::string> earlier_addresses;

    static constexpr std::string_view record_name = "HandedOut";
    static constexpr auto fields = core::Fields{
        core::required("agent", &HandedOut::agent),
        core::required("address", &HandedOut::address),
        core::required("client_key", &HandedOut::client_key),
        core::defaulted("variables", &HandedOut::variables),
        core::defaulted("cleared", &HandedOut::cleared),
        core::defaulted("earlier_addresses", &HandedOut::earlier_addresses),
    };
};

class HandedOutValues {
public:
    explicit HandedOutValues(const std::filesystem::path& config_dir);

    std::vector<std::string> agents() const;
    // Null for an agent that got nothing.
    const HandedOut* to(std::string_view agent) const;
    // Whether the agent has the address and key that the gateway has now.
    bool is_current(std::string_view agent, const settings::AppConfig& config) const;
    // What all agents but this one need of new terminals.
    TerminalNeeds needs_without(std::string_view agent) const;
    // Whether some agent was given this value, or one with the same address in it.
    bool include(const std::string& name, std::string_view value) const;
    // Whether a value leads to an address that some agent was given.
    bool name_address_in(std::string_view value) const;

    // When they can't save the file, they log it, and the agent is given everything once more.
    void remember(HandedOut given);
    void forget(std::string_view agent);

private:
    void save() const;

    std::filesystem::path file_;
    std::vector<HandedOut> agents_;
};

}  // namespace ravo::takeover
