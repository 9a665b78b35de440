#include "app/gateway_control.hpp"
#include "app/gateway_settings.hpp"
#include "app/gateway_status.hpp"
#include "commands/table.hpp"

namespace ravo::commands {

std::span<const Command> gateway_commands() {
    static constexpr Command kCommands[] = {
        command<app::ensure_gateway_running>("start_gateway"),
        command<app::stop_gateway_core>("stop_gateway"),
        command<app::get_status>("get_status").window_only(),

        command<app::get_config>("get_config"),
        command<app::set_failover>("set_failover", alone("enabled")),
    };
    return kCommands;
}

}  // namespace ravo::commands
