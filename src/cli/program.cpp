#include "cli/program.hpp"

#include "cli/commands.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "platform/logging.hpp"
#include "platform/spawn.hpp"

namespace ravo::cli {
namespace {

core::Result<void> run(const Call& call, Program& program) {
    const auto paths = settings::ensure_paths(program.environment, program.user);
    if (!paths) return paths.error();
    platform::end_commands_with_program();
    // The gateway shows more of its log, because its user wants to see what happens.
    const bool serves = std::any_cast<Serve>(&call.record);
    const auto logging =
        platform::init_logging(paths->log_file, program.environment,
                               serves ? core::log::Level::Info : core::log::Level::Warning);
    if (!logging) return logging.error();
    return call.command->run(call.record, program);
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
    const auto asked = read_command_line(ravo_cli(), program_name, words);
    if (const auto* reply = std::get_if<Reply>(&asked)) {
        std::fputs(reply->text.c_str(), reply->asked_for ? stdout : stderr);
        return reply->asked_for ? 0 : 2;
    }
    const auto user = settings::UserFolders::find(environment);
    Program program{std::move(environment), user};
    auto done = run(std::get<Call>(asked), program);
    if (done && std::ferror(stdout)) done = core::Error{"无法写入标准输出"};
    if (done) return 0;
    report(done.error());
    return 1;
}

}  // namespace ravo::cli
