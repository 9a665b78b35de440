#include "app/gateway_settings.hpp"
#include "commands/table.hpp"

namespace ravo::commands {

std::span<const Command> gateway_commands() {
    static constexpr Command kCommands[] = {
        command<app::get_config>("get_config"),
        command<app::set_failover>("set_failover", alone("enabled")),
    };
    return kCommands;
}

}  // namespace ravo::commands
