// Runs git for the store.
//
// git never asks for a password and always ends. It doesn't inherit variables that could lead it to
// another repository, such as the user's home folder.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "platform/spawn.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

constexpr std::chrono::minutes kCloneLimit{10};
constexpr std::chrono::seconds kTestLimit{30};

bool git_available(const Store& store);
// Returns the error to show when git is not installed.
core::Error no_git();

// Runs git. An error means that git could not be started.
core::Result<platform::Finished> run_git(const Store& store, std::vector<std::string> arguments,
                                         std::chrono::milliseconds time_limit);

// Returns git's own error message. git writes it to either of its outputs.
std::string complaint(const platform::Finished& finished);
// Returns " — " and the error message, to add to a sentence. Returns nothing when there is none.
std::string because(const platform::Finished& finished);

// Returns the branch without white space around it. Fails when git would not take it as a branch's
// name.
core::Result<std::string> check_branch(std::string_view branch);

}  // namespace ravo::skills
