// Claude Code and Codex pointed at the gateway by the variables of new terminals: setting them up,
// giving them back, repairing them, and telling what is wrong with them.
//
// For Codex the variables are only a fallback; its own configuration counts and is written too.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "takeover/scripts.hpp"
#include "takeover/takeover.hpp"

namespace ravo::takeover {

struct ClientEnvStatus {
    std::string client;  // "Claude Code" or "Codex"
    bool configured = false;
    std::map<std::string, std::string> variables;  // what a new terminal has, keys masked
    std::vector<std::string> missing;              // variables that don't point at the gateway
    std::vector<std::string> issues;
    std::string note;

    static constexpr std::string_view record_name = "ClientEnvStatus";
    static constexpr auto fields = core::Fields{
        core::required("client", &ClientEnvStatus::client),
        core::required("configured", &ClientEnvStatus::configured),
        core::required("variables", &ClientEnvStatus::variables),
        core::required("missing", &ClientEnvStatus::missing),
        core::required("issues", &ClientEnvStatus::issues),
        core::required("note", &ClientEnvStatus::note),
    };
};

struct ClientsEnvStatus {
    std::string listen_url;
    bool gateway_reachable = false;  // filled in by callers that ask the gateway
    ClientEnvStatus claude;
    ClientEnvStatus codex;
    bool has_issues = false;

    static constexpr std::string_view record_name = "ClientsEnvStatus";
    static constexpr auto fields = core::Fields{
        core::required("listen_url", &ClientsEnvStatus::listen_url),
        core::required("gateway_reachable", &ClientsEnvStatus::gateway_reachable),
        core::required("claude", &ClientsEnvStatus::claude),
        core::required("codex", &ClientsEnvStatus::codex),
        core::required("has_issues", &ClientsEnvStatus::has_issues),
    };
};

ClientsEnvStatus status(const Situation& situation);

// The ids of the agents that `client` means: "claude", "codex" or "all".
std::vector<std::string> agents_of_client(std::string_view client);
// Takes them over without the skill, and brings back profiles that the user deleted. With "all",
// Codex has its own files alone: the variables would lead other programs to the gateway, too.
core::Result<void> install_for(Situation& situation, std::string_view client);
// Gives these agents back; with "all" every agent. Then it cleans up after settings that no longer
// exist. It goes on after a failure and returns the first one. In the settings of `situation`,
// agents that were given back are no longer taken over.
core::Result<void> uninstall_for(Situation& situation, std::string_view client);

// Writes every takeover again.
void take_over_again(Situation& situation);
// Does the same for a user who asks for a repair. It also turns lines of the user's own into
// comments when they lead to the gateway and no takeover needs them.
void repair(Situation& situation);

// Gives back everything while the program is not running.
void clear_active_env_writes(Situation& situation);

// Gives the gateway's present address and key to the launch scripts and to all agents that are
// taken over and lack them; what an agent has is left alone. Goes on after a failure and answers
// the first.
core::Result<void> follow_gateway(Situation& situation);

}  // namespace ravo::takeover
