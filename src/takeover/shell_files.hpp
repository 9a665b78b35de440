// The variables that new terminals have: assignments in the start-up file of the user's shell.
//
// A takeover adds lines of its own at the end of the file. The user's own assignments of the same
// variables stay where they are, out of force behind a mark (": # ravo # export KEY=1"), and come
// back when no takeover needs the variable any more. A file that the user has not edited since is
// then byte for byte what it was.
//
// The user's `environment` changes with the file, so that this program sees what a new terminal
// will see.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/error.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

using PickLine = std::function<bool(const std::string& name, const std::string& value)>;

// What takeovers need of new terminals.
struct TerminalNeeds {
    std::map<std::string, std::string> variables;
    std::vector<std::string> cleared;  // variables that must not be set at all
    std::filesystem::path programs;    // a folder that is on PATH, behind all others, if wanted
    bool programs_on_path = false;
};

enum class LineForm {
    AsWrittenHere,  // the same value in another form is the user's own
    Any
};

// Gives new terminals what is needed of the variables in `names`; in others nothing changes. `ours`
// knows the lines that go: those written here earlier. All or nothing.
core::Result<void> write_user_env(User& user, const std::vector<std::string>& names,
                                  const TerminalNeeds& needs, const PickLine& ours,
                                  LineForm form = LineForm::AsWrittenHere);

// What a new terminal has, as far as this file tells.
std::optional<std::string> read_user_env(const User& user, const std::string& name);

// The folders that takeovers have put on PATH, also those of other configurations.
std::vector<std::filesystem::path> programs_on_path(const User& user);

// The names go into shell files unquoted: letters, digits and "_". None may decide what a terminal
// runs, because agents are described from other machines, too.
core::Result<void> check_variable_name(std::string_view name);

}  // namespace ravo::takeover
