// What a user of the console on another machine may write into a profile.
//
// A profile sets variables in the owner's terminals and names folders that get files. Many
// variables start programs (MAILPATH, TAR_OPTIONS), and so do files in many folders
// (~/.config/autostart). So from another machine only the variables and folders of known agents can
// be added; what the profile has already may stay.
#pragma once

#include "takeover/profiles.hpp"

namespace ravo::takeover {

core::Result<void> check_remote_change(const TakeoverProfile& wanted,
                                       const std::optional<TakeoverProfile>& stored,
                                       const User& user);

// For a folder of skills that no profile names: an agent's own, or that of a project.
core::Result<void> check_remote_skill_folder(const std::filesystem::path& folder, const User& user);

}  // namespace ravo::takeover
