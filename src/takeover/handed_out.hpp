// What agents were last given: the gateway's address and key, and the variables that carry them.
//
// "handed-out.json" in the configuration directory has one entry for each agent that really got
// them. Such a takeover lives until the agent is given back or the directory has gone. A user may
// have several configurations: what stands in start-up files and in agents' own files is at any
// time what all living takeovers need, and the newest one wins. Hold lock_agent_files() while you
// change the record.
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
    std::uint64_t turn = 0;            // the newest takeover of all configurations has the highest
    std::vector<std::string> earlier_addresses;  // as earlier versions wrote them

    bool sets_variables() const { return !variables.empty() || !cleared.empty(); }

    static constexpr std::string_view record_name = "HandedOut";
    static constexpr auto fields = core::Fields{
        core::required("agent", &HandedOut::agent),
        core::required("address", &HandedOut::address),
        core::required("client_key", &HandedOut::client_key),
        core::defaulted("variables", &HandedOut::variables),
        core::defaulted("cleared", &HandedOut::cleared),
        core::defaulted("turn", &HandedOut::turn),
        core::defaulted("earlier_addresses", &HandedOut::earlier_addresses),
    };
};

class HandedOutValues {
public:
    explicit HandedOutValues(const std::filesystem::path& config_dir);

    const std::vector<HandedOut>& all() const { return agents_; }
    // Null for an agent that got nothing.
    const HandedOut* to(std::string_view agent) const;
    // Whether the agent has the address and key that the gateway has now.
    bool is_current(std::string_view agent, const settings::AppConfig& config) const;
    // Whether some agent was given this value, or one with the same address in it.
    bool include(const std::string& name, std::string_view value) const;

    core::Result<void> remember(HandedOut given);
    core::Result<void> forget(std::string_view agent);

private:
    core::Result<void> save() const;

    std::filesystem::path file_;
    std::vector<HandedOut> agents_;
};

struct LivingTakeover {
    std::filesystem::path config_dir;  // absolute
    HandedOut given;
};

// Those of this configuration and of all others that are known on this machine, the newest last.
std::vector<LivingTakeover> living_takeovers(const std::filesystem::path& config_dir,
                                             const User& user);
// What they need of new terminals.
TerminalNeeds needs_of(const std::vector<LivingTakeover>& takeovers);

}  // namespace ravo::takeover
