#include "skills/copies.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/store.hpp"
#include "skills/folders.hpp"
#include "skills/keeping.hpp"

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

// Returns the hidden folder in which a new copy is made. Later it holds the replaced folder for a
// while. Agents ignore hidden folders.
fs::path beside(const fs::path& path) {
    return path.parent_path() / fmt::format(".{}.ravo-new", path.filename().string());
}

Result<void> clear(const fs::path& made) {
    if (auto removed = remove_dir_if_exists(meanwhile_at(made)); !removed) return removed;
    return remove_dir_if_exists(made);
}

enum class State {
    Nothing,
    Ours,     // the folder is still as the store made it
    Changed,  // the SKILL.md is the store's, but other files were changed
    Foreign
};

State state_of(const fs::path& path, const MountedCopy& copy) {
    if (!core::is_entry(path)) return State::Nothing;
    std::error_code error;
    if (fs::symlink_status(path, error).type() != fs::file_type::directory) return State::Foreign;
    const Fingerprint now = fingerprint(path);
    if (std::ranges::find(copy.states, now) != copy.states.end()) return State::Ours;
    const bool is_skill = std::ranges::any_of(
        copy.states, [&](const Fingerprint& state) { return state.skill_md == now.skill_md; });
    return is_skill ? State::Changed : State::Foreign;
}

}  // namespace

MountedCopies::MountedCopies(const Store& store)
    : store_(store),
      copies_(core::load_store<CopiesFile>(copies_file(store), kCopiesTexts).copies) {}

Result<fs::path> MountedCopies::reserve(const std::string& skill_id, const std::string& name,
                                        const fs::path& skills_folder, const std::string& user) {
    std::error_code error;
    const fs::path folder = fs::canonical(skills_folder, error);
    if (error) return core::system_error(error.value());
    before_ = copies_;
    auto copy = std::ranges::find_if(copies_, [&](const MountedCopy& copy) {
        return copy.skill_id == skill_id && fs::path(copy.path).parent_path() == folder;
    });
    if (copy == copies_.end()) {
        const std::string& free = find(folder / name) ? skill_id : name;
        if (find(folder / free)) return core::Error{fmt::format("挂载目录名已被占用：{}", name)};
        copy = copies_.insert(copy, MountedCopy{folder / free, skill_id, {}, {}, {}});
    }
    if (std::ranges::find(copy->users, user) == copy->users.end()) copy->users.push_back(user);
    if (auto saved = save(); !saved) return saved.error();
    return fs::path(copy->path);
}

void MountedCopies::cancel() {
    copies_ = before_;
    (void)save();
}

void MountedCopies::adopt(const std::string& skill_id, const fs::path& path,
                          const std::string& user) {
    std::error_code error;
    const fs::path real = fs::canonical(path.parent_path(), error) / path.filename();
    if (error || find(real)) return;
    const Fingerprint library = fingerprint(store_.paths.staged_skill_dir(skill_id));
    MountedCopy copy{real, skill_id, {user}, {library}, {}};
    if (state_of(real, copy) == State::Ours) copies_.push_back(std::move(copy));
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
            if (auto back = give_back(*copy); !back) return back;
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

// The list of copies is saved before the folder is replaced. So it names both states if the program
// is killed in between.
Result<void> MountedCopies::fill(const fs::path& place) {
    MountedCopy& copy = *find(place);
    if (auto settled = settle(copy); !settled) return settled;
    const fs::path path = copy.path, made = beside(path);
    if (auto cleared = clear(made); !cleared) return cleared;
    const auto failed = [&](const core::Error& error) {
        (void)clear(made);
        return error;
    };
    const fs::path skill = store_.paths.staged_skill_dir(copy.skill_id);
    if (auto copied = copy_dir_all(skill, made); !copied) return failed(copied.error());

    const State state = state_of(path, copy);
    const bool gives_way = state == State::Foreign && !copy.earlier;
    if (gives_way)
        copy.earlier = name_for_keeping(store_, path);
    else if (state == State::Foreign || state == State::Changed)
        if (auto kept = keep_copy(store_, path); !kept) return failed(kept.error());
    copy.states.push_back(fingerprint(made));
    if (auto saved = save(); !saved) return failed(saved.error());
    if (auto swapped = swap_in(made, path); !swapped) return failed(swapped.error());

    if (gives_way)
        core::log::info("folder gives way to a skill until that goes",
                        {{"path", path.string()},
                         {"kept", (store_.paths.replaced_dir / *copy.earlier).string()}});
    // The skill is in place now. The next operation repairs anything that fails after this.
    const auto settled = gives_way ? settle(copy) : clear(made);
    if (!settled)
        core::log::warning("replaced folder left beside a skill",
                           {{"path", made.string()}, {"error", settled.error().message}});
    copy.states.erase(copy.states.begin(), std::prev(copy.states.end()));
    (void)save();
    return {};
}

Result<void> MountedCopies::give_back(MountedCopy& copy) const {
    if (auto settled = settle(copy); !settled) return settled;
    const fs::path path = copy.path, made = beside(path);
    if (auto cleared = clear(made); !cleared) return cleared;
    const fs::path earlier = copy.earlier ? store_.paths.replaced_dir / *copy.earlier : fs::path();
    const State state = state_of(path, copy);
    if (state == State::Foreign) {
        if (copy.earlier)
            core::log::warning("place taken, earlier skill stays in the store",
                               {{"path", path.string()}, {"earlier", earlier.string()}});
        return {};
    }
    if (state == State::Changed)
        if (auto kept = keep_copy(store_, path); !kept) return kept;
    Result<void> moved;
    if (copy.earlier) {
        moved = move_entry(earlier, made);
        if (moved) moved = swap_in(made, path);
    } else if (state != State::Nothing) {
        moved = move_entry(path, made);
    }
    if (!moved) return moved;
    // Nothing in this place belongs to the store any more, even if it looks the same.
    copy.states.clear();
    copy.earlier.reset();
    if (auto saved = save(); !saved) return saved;
    return clear(made);
}

// Moves the folder that was replaced by a copy into the store, unless it is there already.
Result<void> MountedCopies::settle(MountedCopy& copy) const {
    if (!copy.earlier) return {};
    const fs::path kept = store_.paths.replaced_dir / *copy.earlier;
    if (core::is_entry(kept)) return {};
    const fs::path made = beside(copy.path);
    const fs::path earlier = core::is_entry(meanwhile_at(made)) ? meanwhile_at(made) : made;
    const State there = state_of(copy.path, copy), aside = state_of(earlier, copy);
    if (aside == State::Nothing || (there == State::Foreign && aside == State::Ours)) {
        copy.earlier.reset();  // it was never replaced, or is back already
        return {};
    }
    if (auto ready = core::make_directories(store_.paths.replaced_dir); !ready) return ready;
    return move_entry(earlier, kept);
}

Result<void> MountedCopies::save() const {
    return core::save_store(copies_file(store_), CopiesFile{copies_});
}

}  // namespace ravo::skills
