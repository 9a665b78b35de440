// The commands of ravo-cli: the arguments of each, and the function that runs it. commands.cpp has
// their names and help texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "cli/command_line.hpp"

namespace ravo::cli {

const Command& ravo_cli();

// ---- Configuration

struct Init {
    std::optional<std::string> base_url;
    std::optional<std::string> api_key;
    std::optional<std::string> model;
};
core::Result<void> init(const Init& arguments, Program& program);
core::Result<void> status(Program& program);
core::Result<void> test(Program& program);

// ---- Gateway

struct Serve {
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;
    bool lan = false;
    bool webui = false;
    std::optional<std::uint16_t> webui_port;
};
core::Result<void> serve(const Serve& arguments, Program& program);

struct TeamSetup {
    std::optional<std::uint16_t> port;
};
core::Result<void> team_setup(const TeamSetup& arguments, Program& program);
core::Result<void> team_service(Program& program);

struct WebuiOn {
    std::optional<std::uint16_t> port;
};
core::Result<void> webui_on(const WebuiOn& arguments, Program& program);
core::Result<void> webui_off(Program& program);
core::Result<void> webui_status(Program& program);

// ---- Client environment

struct EnvInstall {
    bool start_gateway = false;
};
struct EnvRepair {
    bool start_gateway = false;
};
struct EnvApply {
    std::string profile;
    bool start_gateway = false;
};
core::Result<void> env_status(Program& program);
core::Result<void> env_install(const EnvInstall& arguments, Program& program);
core::Result<void> env_repair(const EnvRepair& arguments, Program& program);
core::Result<void> env_uninstall(Program& program);
core::Result<void> env_print(Program& program);
core::Result<void> env_profiles(Program& program);
core::Result<void> env_apply(const EnvApply& arguments, Program& program);

// ---- Assistant

struct MeSend {
    std::string message;
    bool auto_write = false;
    std::string lang = "zh";
    std::optional<std::string> project;
};
struct MeRun {
    std::string command;
    std::optional<std::string> project;
    std::optional<std::string> open;
};
core::Result<void> me_status(Program& program);
core::Result<void> me_send(const MeSend& arguments, Program& program);
core::Result<void> me_run(const MeRun& arguments, Program& program);

// ---- Skills

struct SkillSearch {
    std::string keyword;
};
struct SkillInfo {
    std::string skill_id;
};
struct SkillInstall {
    std::string skill_id;
};
struct SkillUninstall {
    std::string skill_id;
};
struct SkillMount {
    std::string skill_id;
    std::string target = "both";
};
core::Result<void> skill_search(const SkillSearch& arguments, Program& program);
core::Result<void> skill_list(Program& program);
core::Result<void> skill_info(const SkillInfo& arguments, Program& program);
core::Result<void> skill_install(const SkillInstall& arguments, Program& program);
core::Result<void> skill_uninstall(const SkillUninstall& arguments, Program& program);
core::Result<void> skill_mount(const SkillMount& arguments, Program& program);
core::Result<void> skill_suggest(Program& program);

}  // namespace ravo::cli
