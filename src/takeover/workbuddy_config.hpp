// Publishes the gateway's models in the model list of WorkBuddy, `models.json`.
//
// Each entry of ours carries an owner mark. Entries without it are the user's: they stay as they
// are, and one with the id of a gateway model takes its place.
#pragma once

#include "core/files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::workbuddy {

// Whether a takeover could write the list. A list that can't be understood is never written.
core::Result<void> check(const Situation& situation);
core::Result<void> apply(const Situation& situation);
core::Result<void> clear(const Situation& situation);
core::Result<Drift> drift(const Situation& situation);
// Whether the list holds entries of a takeover, by any configuration.
bool is_taken_over(const Situation& situation);

// In WORKBUDDY_CONFIG_DIR or ".workbuddy" at home. Nothing when there is no home.
std::optional<std::filesystem::path> default_models_file(const User& user);

// Replaces all entries of ours by one for each model, and tells how many there are then. Without
// models it takes them away.
core::Result<std::size_t> sync_models(const std::filesystem::path& path,
                                      const std::vector<RavoModelSpec>& models,
                                      const std::string& chat_completions,
                                      const std::string& client_key, const core::Clock& clock);

core::Result<Drift> probe_drift(const std::filesystem::path& path,
                                const std::vector<RavoModelSpec>& models,
                                const std::string& chat_completions, const std::string& client_key);

}  // namespace ravo::takeover::workbuddy
