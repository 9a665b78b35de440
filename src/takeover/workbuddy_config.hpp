// Publishes the gateway's models in the model list of WorkBuddy, `models.json`.
//
// Each of our entries has an owner mark. Entries without this mark belong to the user and never
// change. If the user has an entry with the id of a gateway model, we add no entry for this model.
#pragma once

#include "takeover/borrowed_files.hpp"
#include "takeover/values.hpp"

namespace ravo::takeover::workbuddy {

// The list is in WORKBUDDY_CONFIG_DIR or else in "~/.workbuddy".
core::Result<std::vector<BorrowedFiles>> files(const User& user);
core::Result<Drift> drift(const Situation& situation);

}  // namespace ravo::takeover::workbuddy
