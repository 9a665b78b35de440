// Checks what a user of the console on another machine may write into a profile.
//
// A profile sets variables in the terminals of this machine, and names folders where files are
// written. Many variables can start programs (MAILPATH, TAR_OPTIONS), and so can files in many
// folders (~/.config/autostart). So users on other machines can only add variables and folders of
// known agents. Variables and folders that the profile already has may stay.
#pragma once

#include "takeover/profiles.hpp"

namespace ravo::takeover {

core::Result<void> check_remote_change(const TakeoverProfile& wanted,
                                       const std::optional<TakeoverProfile>& stored,
                                       const User& user);

// Checks a skill folder that no profile names. It must be a skill folder of a known agent, either
// at home or in a project.
core::Result<void> check_remote_skill_folder(const std::filesystem::path& folder, const User& user);

}  // namespace ravo::takeover
