// Adds the gateway as a model provider to every profile of DSH.
//
// A profile reads `cordis.patch.yml`: a list of entries, each of which changes one plug-in. In the
// entry of the plug-in for models the provider "ravo" is ours; everything else keeps its value. A
// file is only written when there is something to add or to take away, and a copy stays beside it.
#pragma once

#include "core/clock.hpp"
#include "core/json.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::dsh {

// Whether a takeover could write the files. A file that can't be understood is never written.
core::Result<void> check(const Situation& situation);
core::Result<void> apply(const Situation& situation);
core::Result<void> clear(const Situation& situation);
core::Result<Drift> drift(const Situation& situation);
// Whether a file holds the provider of a takeover, by any configuration.
bool is_taken_over(const Situation& situation);

// DSH_HOME, or ".dsh" in the user's home directory.
std::filesystem::path locate_dsh_home(const User& user);
// One for each profile, whether it exists or not, in order of their paths.
std::vector<std::filesystem::path> list_patch_files(const std::filesystem::path& home);

// Both tell how many files they wrote.
core::Result<std::size_t> sync_all(const std::filesystem::path& home,
                                   const std::vector<RavoModelSpec>& models,
                                   const std::string& openai_base, const std::string& client_key,
                                   const core::Clock& clock);
core::Result<std::size_t> clear_all(const std::filesystem::path& home, const core::Clock& clock);

Drift probe_drift(const std::filesystem::path& home, const std::vector<RavoModelSpec>& models,
                  const std::string& openai_base, const std::string& client_key);

}  // namespace ravo::takeover::dsh
