#include "app/providers.hpp"
#include "commands/table.hpp"

namespace ravo::commands {

std::span<const Command> model_commands() {
    static constexpr Command kCommands[] = {
        command<app::list_providers>("list_providers"),
        command<app::save_provider>("save_provider", "input"),
        command<app::delete_provider>("delete_provider", alone("id")),
        command<app::set_provider_enabled>("set_provider_enabled", "id", "enabled"),
        command<app::set_active_provider>("set_active_provider", alone("id")),
    };
    return kCommands;
}

}  // namespace ravo::commands
