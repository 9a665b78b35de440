// The variables that new terminals have: lines in the start-up file of the user's shell.
//
// The lines that takeovers need stand behind those of the user, so they count: each has a mark
// ("export KEY='1' # ravo 5d8a2c01") and is known by it alone. The user's own text is never
// changed. Without our lines a file is byte for byte what the user made of it.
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
#include "takeover/earlier_lines.hpp"
#include "takeover/user.hpp"

namespace ravo::takeover {

// What takeovers need of new terminals.
struct TerminalNeeds {
    std::map<std::string, std::string> variables;
    std::vector<std::string> cleared;             // variables that must not be set at all
    std::vector<std::filesystem::path> programs;  // folders that are on PATH, behind all others
};

// Gives new terminals exactly this. Lines of earlier takeovers go, also from the start-up files of
// shells that the user had before. `earlier` knows those that have no mark.
core::Result<void> write_user_env(User& user, const TerminalNeeds& needs,
                                  const KnownValue& earlier);

bool can_write_user_env(const User& user);

// What a new terminal has, as far as this file tells.
std::optional<std::string> read_user_env(const User& user, const std::string& name);
// What it would have without any takeover.
std::optional<std::string> read_users_own_env(const User& user, const std::string& name,
                                              const KnownValue& earlier);

// The folders that takeovers have put on PATH, also those of other configurations.
std::vector<std::filesystem::path> programs_on_path(const User& user);

// Puts lines of the user's own out of force. They stay in the file, for the user to see.
core::Result<void> put_out_of_force(User& user, const KnownValue& unwanted);

// The names go into shell files unquoted: letters, digits and "_". None may decide what a terminal
// runs, because agents are described from other machines, too.
core::Result<void> check_variable_name(std::string_view name);

}  // namespace ravo::takeover
