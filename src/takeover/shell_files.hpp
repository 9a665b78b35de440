// Variables for new terminals: lines in the start-up file of the user's shell.
//
// Takeovers add their lines at the end, where they win over the user's own. Each line ends with a
// mark ("export KEY='1' # ravo 5d8a2c01"), and the mark alone tells that a takeover wrote the line.
// A takeover never changes the user's own text, so the file is as before when its lines are gone.
//
// The `environment` of the user changes with the file: this program sees what a new terminal sees.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/error.hpp"
#include "takeover/earlier_lines.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

// What takeovers need of new terminals.
struct TerminalNeeds {
    std::map<std::string, std::string> variables;
    std::vector<std::string> cleared;             // variables that must not be set at all
    std::vector<std::filesystem::path> programs;  // folders that are on PATH, behind all others
};

// Replaces all lines of takeovers by those that are needed now. It also removes them from the files
// of other shells, because the user may have changed the shell. `earlier` knows the values that
// earlier versions wrote without a mark.
core::Result<void> write_user_env(User& user, const TerminalNeeds& needs,
                                  const KnownValue& earlier);

// Whether the start-up file can be changed. Some users let another program manage it.
bool can_write_user_env(const User& user);

// Returns the value that a new terminal has, as far as the start-up file tells.
std::optional<std::string> read_user_env(const User& user, const std::string& name);
// Returns the value that a new terminal would have without any takeover.
std::optional<std::string> read_users_own_env(const User& user, const std::string& name,
                                              const KnownValue& earlier);

// Returns the folders that takeovers have put on PATH, also those of other configurations.
std::vector<std::filesystem::path> folders_put_on_path(const User& user);

// Turns the user's own lines that set unwanted values into comments.
core::Result<void> put_out_of_force(User& user, const KnownValue& unwanted);

// The names go into shell files unquoted: letters, digits and "_". None may decide what a terminal
// runs, because agents are described from other machines, too.
core::Result<void> check_variable_name(std::string_view name);

}  // namespace ravo::takeover
