// The commands of ravo-cli. commands.cpp has their names, arguments and help texts.
#pragma once

#include "cli/command_line.hpp"

namespace ravo::cli {

// The first entry stands for the program itself.
const std::vector<Command>& all_commands();

core::Result<void> init(Program& program);
core::Result<void> status(Program& program);
core::Result<void> test(Program& program);

core::Result<void> serve(Program& program);
core::Result<void> team_setup(Program& program);
core::Result<void> team_service(Program& program);
core::Result<void> webui_on(Program& program);
core::Result<void> webui_off(Program& program);
core::Result<void> webui_status(Program& program);

core::Result<void> env_status(Program& program);
core::Result<void> env_install(Program& program);
core::Result<void> env_repair(Program& program);
core::Result<void> env_uninstall(Program& program);
core::Result<void> env_print(Program& program);
core::Result<void> env_profiles(Program& program);
core::Result<void> env_apply(Program& program);

core::Result<void> me_status(Program& program);
core::Result<void> me_send(Program& program);
core::Result<void> me_run(Program& program);

core::Result<void> skill_search(Program& program);
core::Result<void> skill_list(Program& program);
core::Result<void> skill_info(Program& program);
core::Result<void> skill_install(Program& program);
core::Result<void> skill_uninstall(Program& program);
core::Result<void> skill_mount(Program& program);
core::Result<void> skill_suggest(Program& program);

}  // namespace ravo::cli
