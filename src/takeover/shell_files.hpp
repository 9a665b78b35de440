// The variables that new terminals have: one assignment a variable in the start-up file of the
// user's shell.
//
// The lines carry no mark. Every plain assignment of a variable counts, whoever wrote it, so that
// never two of them contradict each other. Everything else in the file stays as it is. Before the
// file is changed for the first time, a copy of it is kept beside it (".bashrc.ravo-backup"), and
// lines that go later are added to the copy as comments. Our own lines are in no copy.
//
// What is written or removed is also written or removed in the user's `environment`, so that this
// program sees what a new terminal will see.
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

// Replaces the variables in `cleared` and `variables` by the lines of the latter. All or nothing.
// `ours` knows the values that were written here earlier.
core::Result<void> set_user_env(User& user, const std::map<std::string, std::string>& variables,
                                const std::vector<std::string>& cleared = {},
                                const PickLine& ours = {});

// Removes the lines that `unwanted` picks, by default all of these variables.
core::Result<void> unset_user_env(User& user, const std::vector<std::string>& names,
                                  const PickLine& unwanted = {}, const PickLine& ours = {});

// What a new terminal has, as far as this file tells.
std::optional<std::string> read_user_env(const User& user, const std::string& name);

// The names go into shell files unquoted: letters, digits and "_". None may decide what a terminal
// runs, because agents are described from other machines, too.
core::Result<void> check_variable_name(std::string_view name);

}  // namespace ravo::takeover
