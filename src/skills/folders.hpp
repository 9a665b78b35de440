// Whole folders, copied and put in place of others.
//
// What is in place is at every moment the old folder or the complete new one, also when the program
// is killed. The caller keeps others from changing the same folders.
#pragma once

#include <filesystem>
#include <optional>

#include "core/error.hpp"

namespace ravo::skills {

// The borders of a clone. Strangers wrote what is in it, and a link there may lead to anything that
// this user can read.
class CloneBorder {
public:
    explicit CloneBorder(const std::filesystem::path& clone);

    // Where a path really leads, links and all. Nothing when that is outside, in git's own folder,
    // or nowhere.
    std::optional<std::filesystem::path> resolve(const std::filesystem::path& path) const;

private:
    std::filesystem::path root_;
};

// Follows links, but not into a folder that is being copied. Of a clone, what leads across its
// border is left out, and more than 100 MB are refused as std::errc::file_too_large.
core::Result<void> copy_dir_all(const std::filesystem::path& from, const std::filesystem::path& to,
                                const CloneBorder* border = nullptr);

// Makes `to` a copy of `from`, and nothing else than that.
core::Result<void> replace_dir(const std::filesystem::path& from, const std::filesystem::path& to,
                               const CloneBorder* border = nullptr);

// Puts `made` at `place`. What was there is at `made` afterwards; a file system that can't swap the
// two keeps it at meanwhile_at(made) for a moment.
core::Result<void> swap_in(const std::filesystem::path& made, const std::filesystem::path& place);
std::filesystem::path meanwhile_at(const std::filesystem::path& made);

// Across file systems too. `to` appears complete.
core::Result<void> move_entry(const std::filesystem::path& from, const std::filesystem::path& to);

core::Result<void> remove_dir_if_exists(const std::filesystem::path& path);

// Letter case counts only where the file system tells it apart.
bool is_same_path(const std::filesystem::path& a, const std::filesystem::path& b);

}  // namespace ravo::skills
