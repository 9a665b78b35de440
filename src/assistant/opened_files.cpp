#include "assistant/opened_files.hpp"

#include <algorithm>

#include "assistant/command_folders.hpp"
#include "assistant/command_word.hpp"
#include "assistant/read_only.hpp"
#include "core/text.hpp"

namespace ravo::assistant {
namespace {

namespace fs = std::filesystem;

bool is_program(const fs::path& file) {
    constexpr fs::perms kMayRun =
        fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
    std::error_code error;
    return !file.has_extension() && fs::is_regular_file(file, error) &&
           (fs::status(file, error).permissions() & kMayRun) != fs::perms::none;
}

}  // namespace

bool may_start_opened_file(std::string_view command, const Shell& shell) {
    constexpr std::string_view kOpeners[] = {"open", "xdg-open"};
    const std::string home = shell.environment.get("HOME").value_or("");
    return any_program(command, shell, [&](auto program, auto arguments, const auto* folders) {
        if (!core::is_one_of(program, kOpeners)) return false;
        if (!folders) return true;
        for (const ShellWord& word : arguments)
            for (const fs::path& folder : *folders) {
                const fs::path file = real_path(folder / with_home(word.text, home));
                if (!file.empty() && (!is_shown_when_opened(file.string()) || is_program(file)))
                    return true;
            }
        return false;
    });
}

}  // namespace ravo::assistant
