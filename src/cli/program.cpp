#include "cli/program.hpp"

#include "cli/commands.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "platform/logging.hpp"
#include "platform/spawn.hpp"

namespace ravo::cli {
namespace {

core::Result<void> run(const Command& command, Program& program) {
    const auto paths = settings::ensure_paths(program.environment, program.user);
    if (!paths) return paths.error();
    platform::end_commands_with_program();
    // The gateway shows more of its log, because its user wants to see what happens.
    const auto level = command.run == serve ? core::log::Level::Info : core::log::Level::Warning;
    const auto logging = platform::init_logging(paths->log_file, program.environment, level);
    if (!logging) return logging.error();
    return command.run(program);
}

void report(const core::Error& error) {
    std::string text = "Error: " + error.message + "\n";
    if (!error.causes.empty()) text += "\nCaused by:\n";
    for (const auto& cause : error.causes) text += "    " + cause + "\n";
    std::fputs(printable_lines(text).c_str(), stderr);
}

}  // namespace

std::string printable_lines(std::string_view text) {
    std::vector<std::string> lines;
    for (const auto line : core::split(text, '\n')) lines.push_back(core::printable(line));
    return core::join(lines, "\n");
}

int run_program(std::string_view program_name, const std::vector<std::string_view>& words,
                core::Environment environment) {
    const auto asked = read_command_line(program_name, words);
    if (const auto* reply = std::get_if<Reply>(&asked)) {
        std::fputs(reply->text.c_str(), reply->asked_for ? stdout : stderr);
        return reply->asked_for ? 0 : 2;
    }
    const auto& [command, arguments] = std::get<Call>(asked);
    const auto user = settings::UserFolders::find(environment);
    Program program{std::move(environment), user, arguments};
    auto done = run(*command, program);
    if (done && std::ferror(stdout)) done = core::Error{"无法写入标准输出"};
    if (done) return 0;
    report(done.error());
    return 1;
}

}  // namespace ravo::cli
