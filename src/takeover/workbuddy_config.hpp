// Publishes the gateway's models in the model list of WorkBuddy, `models.json`.
//
// Each of our entries has an owner mark. Entries without this mark belong to the user and never
// change. If the user has an entry with the id of a gateway model, we add no entry for this model.
#pragma once

#include "core/files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::workbuddy {

// Fails when a takeover can't write the list. A list that is not valid JSON is never changed.
core::Result<void> check(const Situation& situation);
core::Result<void> apply(const Situation& situation);
core::Result<void> clear(const Situation& situation);
core::Result<Drift> drift(const Situation& situation);
// Whether the list contains entries of a takeover, by this or another configuration.
bool is_taken_over(const Situation& situation);

// Returns the path of `models.json`, in WORKBUDDY_CONFIG_DIR or else in "~/.workbuddy". Unset when
// the home directory is unknown.
std::optional<std::filesystem::path> default_models_file(const User& user);

// Replaces all our entries with one entry for each model. Returns how many entries of ours the list
// has then. Without models, our entries are only removed.
core::Result<std::size_t> sync_models(const std::filesystem::path& path,
                                      const std::vector<RavoModelSpec>& models,
                                      const std::string& chat_completions,
                                      const std::string& client_key, const core::Clock& clock);

core::Result<Drift> probe_drift(const std::filesystem::path& path,
                                const std::vector<RavoModelSpec>& models,
                                const std::string& chat_completions, const std::string& client_key);

}  // namespace ravo::takeover::workbuddy
