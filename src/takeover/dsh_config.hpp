// Adds the gateway as a model provider to every profile of DSH.
//
// Each profile has a file `cordis.patch.yml`. It holds a list of entries, and each entry changes
// one plug-in. A takeover adds the provider "ravo" to the entry of the plug-in for models. All
// other values stay.
#pragma once

#include "takeover/borrowed_files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::dsh {

core::Result<std::vector<BorrowedFiles>> files(const User& user);
core::Result<Drift> drift(const Situation& situation);

// Returns DSH_HOME, or ".dsh" in the user's home directory.
std::filesystem::path locate_dsh_home(const User& user);

}  // namespace ravo::takeover::dsh
