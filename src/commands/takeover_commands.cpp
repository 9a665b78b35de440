#include "app/takeovers.hpp"
#include "commands/table.hpp"

namespace ravo::commands {

std::span<const Command> takeover_commands() {
    static constexpr Command kCommands[] = {
        command<app::clients_env_status_live>("get_clients_env_status"),
        command<app::repair_clients_env>("repair_clients_env"),
    };
    return kCommands;
}

}  // namespace ravo::commands
