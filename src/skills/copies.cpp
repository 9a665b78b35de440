#include "skills/copies.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/store.hpp"
#include "skills/folders.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;
using core::Result;

constexpr core::StoreTexts kCopiesTexts{"list of mounted copies not read",
                                        "list of mounted copies not understood"};

struct CopiesFile {
    std::vector<MountedCopy> copies;

    static constexpr std::string_view record_name = "CopiesFile";
    static constexpr auto fields = core::Fields{core::required("copies", &CopiesFile::copies)};
};

fs::path copies_file(const Store& store) {
    return store.paths.root / "copies.json";
}

}  // namespace

MountedCopies::MountedCopies(const Store& store)
    : store_(store),
      copies_(core::load_store<CopiesFile>(copies_file(store), kCopiesTexts).copies) {}

Result<fs::path> MountedCopies::put(const std::string& skill_id, const std::string& name,
                                    const fs::path& skills_folder, const std::string& user) {
    std::error_code error;
    const fs::path folder = fs::canonical(skills_folder, error);
    if (error) return core::system_error(error.value());
    const auto before = copies_;
    auto copy = std::ranges::find_if(copies_, [&](const MountedCopy& copy) {
        return copy.skill_id == skill_id && fs::path(copy.path).parent_path() == folder;
    });
    if (copy == copies_.end()) {
        const std::string& free = find(folder / name) ? skill_id : name;
        if (find(folder / free)) return core::Error{fmt::format("挂载目录名已被占用：{}", name)};
        copy = copies_.insert(copy, MountedCopy{folder / free, skill_id, {}, {}, {}});
    }
    if (std::ranges::find(copy->users, user) == copy->users.end()) copy->users.push_back(user);

    const fs::path path = copy->path;
    const auto made = copy_beside(store_.paths.staged_skill_dir(skill_id), path);
    if (!made) return made.error();
    const fs::path old = place_to_keep(store_, path, copy->states);
    if (!old.empty() && (copy->states.empty() || is_waiting(*copy))) copy->earlier = old.filename();
    copy->states = {digest_of(*made)};
    // The list is saved first, so that a killed program leaves nothing that the store doesn't know.
    auto done = save();
    if (done) done = swap_in(*made, path, old);
    if (done) return path;
    (void)remove_dir_if_exists(*made);
    copies_ = before;
    (void)save();
    return done.error();
}

void MountedCopies::adopt(const std::string& skill_id, const fs::path& path,
                          const std::string& user) {
    std::error_code error;
    const fs::path real = fs::canonical(path.parent_path(), error) / path.filename();
    if (error || find(real)) return;
    const Digest library = digest_of(store_.paths.staged_skill_dir(skill_id));
    if (digest_of(real) == library) copies_.push_back({real, skill_id, {user}, {library}, {}});
}

Result<void> MountedCopies::take_back(const std::string& skill_id, const std::string& user,
                                      const fs::path& kept) {
    for (auto copy = copies_.begin(); copy != copies_.end();) {
        const auto used = std::ranges::find(copy->users, user);
        if (copy->skill_id != skill_id || used == copy->users.end() || copy->path == kept) {
            ++copy;
            continue;
        }
        if (copy->users.size() > 1) {
            copy->users.erase(used);
            ++copy;
        } else {
            if (auto removed = remove(*copy); !removed) return removed;
            copy = copies_.erase(copy);
        }
        if (auto saved = save(); !saved) return saved;
    }
    return {};
}

MountedCopy* MountedCopies::find(const fs::path& path) {
    const auto found = std::ranges::find_if(
        copies_, [&](const MountedCopy& copy) { return is_same_path(copy.path, path); });
    return found == copies_.end() ? nullptr : &*found;
}

// Returns whether the user's folder still has to give way, because the program was killed before.
bool MountedCopies::is_waiting(const MountedCopy& copy) const {
    return copy.earlier && !core::is_entry(store_.paths.replaced_dir / *copy.earlier);
}

Result<void> MountedCopies::remove(const MountedCopy& copy) const {
    const fs::path path = copy.path, old = place_to_keep(store_, path, copy.states);
    if (is_waiting(copy) && !old.empty()) return {};
    if (auto removed = remove_dir_if_exists(path, old); !removed) return removed;
    if (!copy.earlier || is_waiting(copy)) return {};
    return move_entry(store_.paths.replaced_dir / *copy.earlier, path);
}

Result<void> MountedCopies::save() const {
    return core::save_store(copies_file(store_), CopiesFile{copies_});
}

}  // namespace ravo::skills
