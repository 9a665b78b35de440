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
    const bool is_new = copy == copies_.end();
    if (is_new) {
        const std::string& free = find(folder / name) ? skill_id : name;
        if (find(folder / free)) return core::Error{fmt::format("挂载目录名已被占用：{}", name)};
        copy = copies_.insert(copy, MountedCopy{folder / free, skill_id, {}, {}, {}});
    }
    if (std::ranges::find(copy->users, user) == copy->users.end()) copy->users.push_back(user);

    const fs::path path = copy->path, old = place_to_keep(store_, path, copy->states);
    const bool is_users = is_new || is_waiting(*copy);
    if (is_users && !old.empty()) copy->earlier = old.filename();
    auto done = save();
    if (done) done = replace_dir(store_.paths.staged_skill_dir(skill_id), path, nullptr, old);
    if (!done) {
        copies_ = before;
        (void)save();
        return done.error();
    }
    copy->states = {digest_of(path)};
    // If this fails, the copy is kept when it goes, which does no harm.
    (void)save();
    return path;
}

void MountedCopies::adopt(const std::string& skill_id, const fs::path& path,
                          const std::string& user) {
    std::error_code error;
    const fs::path real = fs::canonical(path.parent_path(), error) / path.filename();
    const bool is_listed = std::ranges::any_of(copies_, [&](const MountedCopy& copy) {
        return copy.skill_id == skill_id && std::ranges::find(copy.users, user) != copy.users.end();
    });
    if (error || is_listed || find(real)) return;
    copies_.push_back(
        {real, skill_id, {user}, {digest_of(store_.paths.staged_skill_dir(skill_id))}, {}});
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
