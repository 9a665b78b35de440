// Decides what happens to a folder that the store replaces or removes.
//
// The store deletes only what it has made itself. A folder that the user has made or changed moves
// to replaced_dir, where the user finds it.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/record.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

// Shows whether a folder has changed.
struct Digest {
    std::string all;  // of all files, except those that running programs leave

    bool operator==(const Digest&) const = default;

    static constexpr std::string_view record_name = "Digest";
    static constexpr auto fields = core::Fields{core::required("all", &Digest::all)};
};

// Files that can't be read give a digest that is different from all others.
Digest digest_of(const std::filesystem::path& folder);

// Returns where the folder has to move: a free path in replaced_dir. Returns an empty path when the
// folder can be deleted, because it has one of the digests in `made`, or doesn't exist. `made` is
// empty for a folder that the store has not made.
std::filesystem::path place_to_keep(const Store& store, const std::filesystem::path& folder,
                                    const std::vector<Digest>& made);

// The same for a skill in the library. Call note_installed() when the store has made its folder.
std::filesystem::path place_to_keep(const Store& store, const std::string& skill_id);
void note_installed(const Store& store, const std::string& skill_id);

}  // namespace ravo::skills
