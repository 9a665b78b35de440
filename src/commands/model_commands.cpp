#include "app/model_registry.hpp"
#include "app/model_tests.hpp"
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
        command<app::test_provider>("test_provider", alone("id")),
        command<app::test_provider_draft>("test_provider_draft", "input", "modelName"),
        command<app::test_provider_models>("test_provider_models", alone("id")),
        command<app::list_provider_models>("list_provider_models", "input"),
        command<app::list_model_registry>("list_model_registry", "input"),
        command<app::set_model_enabled>("set_model_enabled", "input"),
        command<app::probe_models>("probe_models", "input"),
    };
    return kCommands;
}

}  // namespace ravo::commands
