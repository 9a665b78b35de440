// Copies whole folders and replaces folders by others.
//
// At every moment the place contains either the old folder or the complete new one, even when the
// program is killed. The caller must make sure that no other code changes the same folders.
#pragma once

#include <filesystem>
#include <optional>

#include "core/error.hpp"

namespace ravo::skills {

// Keeps reads inside a clone. Its files come from strangers, and a link could lead to any file that
// this user can read.
class CloneBorder {
public:
    explicit CloneBorder(const std::filesystem::path& clone);

    // Returns the real path behind all links. Returns nothing when the path doesn't exist, leads
    // out of the clone or into the folder ".git".
    std::optional<std::filesystem::path> resolve(const std::filesystem::path& path) const;

private:
    std::filesystem::path root_;
};

// Copies a folder and follows links, except links to a folder that is just being copied. With a
// border, links that lead out of the clone are left out, and more than 100 MB fail with
// std::errc::file_too_large.
core::Result<void> copy_dir_all(const std::filesystem::path& from, const std::filesystem::path& to,
                                const CloneBorder* border = nullptr);

// Replaces `to` by a copy of `from`.
core::Result<void> replace_dir(const std::filesystem::path& from, const std::filesystem::path& to,
                               const CloneBorder* border = nullptr);

// Moves `made` to `place`. The old folder is at `made` afterwards. If the file system can't swap
// two folders, the old one is at meanwhile_at(made) for a moment.
core::Result<void> swap_in(const std::filesystem::path& made, const std::filesystem::path& place);
std::filesystem::path meanwhile_at(const std::filesystem::path& made);

// Moves a file or folder, even to another file system. `to` is never incomplete.
core::Result<void> move_entry(const std::filesystem::path& from, const std::filesystem::path& to);

core::Result<void> remove_dir_if_exists(const std::filesystem::path& path);

// Returns whether both paths name the same file. Follows the file system's rules for upper and
// lower case.
bool is_same_path(const std::filesystem::path& a, const std::filesystem::path& b);

}  // namespace ravo::skills
