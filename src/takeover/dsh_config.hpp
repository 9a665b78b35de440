// Adds the gateway as a model provider to every profile of DSH.
//
// Each profile has a file `cordis.patch.yml`. It holds a list of entries, and each entry changes
// one plug-in. A takeover adds the provider "ravo" to the entry of the plug-in for models. All
// other values stay. A file is only written when its values change, and a copy of the old text is
// kept beside it.
#pragma once

#include "core/clock.hpp"
#include "core/json.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::dsh {

// Fails when a takeover could not change the files. A file that can't be understood is never
// changed.
core::Result<void> check(const Situation& situation);
core::Result<void> apply(const Situation& situation);
core::Result<void> clear(const Situation& situation);
core::Result<Drift> drift(const Situation& situation);
// Whether a file has the provider of a takeover, by this or another configuration.
bool is_taken_over(const Situation& situation);

// Returns DSH_HOME, or ".dsh" in the user's home directory.
std::filesystem::path locate_dsh_home(const User& user);

// Both functions return the number of files that they wrote.
core::Result<std::size_t> sync_all(const std::filesystem::path& home,
                                   const std::vector<RavoModelSpec>& models,
                                   const std::string& openai_base, const std::string& client_key,
                                   const core::Clock& clock);
core::Result<std::size_t> clear_all(const std::filesystem::path& home, const core::Clock& clock);

Drift probe_drift(const std::filesystem::path& home, const std::vector<RavoModelSpec>& models,
                  const std::string& openai_base, const std::string& client_key);

}  // namespace ravo::takeover::dsh
