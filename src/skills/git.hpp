// git as a child of the store.
//
// It never asks for a password, always ends, and can take only the clone that is meant for the one
// to work on: neither a variable that we inherited nor a clone that is damaged leads it to another
// repository, which may be the user's home.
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
// What is said when it isn't.
core::Error no_git();

// An error means that git could not be started.
core::Result<platform::Finished> run_git(const Store& store, std::vector<std::string> arguments,
                                         std::chrono::milliseconds time_limit);

// What git said about its failure, on one of its streams.
std::string complaint(const platform::Finished& finished);
// The same as the end of a sentence: " — " and the complaint, or nothing.
std::string because(const platform::Finished& finished);

// Branches reach git as arguments of their own. Answers the trimmed name.
core::Result<std::string> check_branch(std::string_view branch);

}  // namespace ravo::skills
