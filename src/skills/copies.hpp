// The copies of skills that the store has put among other people's files, and how they are put
// there and taken back.
//
// An agent reads every folder in its folder of skills, and most of them are the user's own. So the
// store keeps a list of the folders that it has made ("copies.json"), by their real paths: several
// agents may read the same one, and where an agent looks may change. Nothing else is ever replaced
// for good or removed:
//   - what has to give way to a skill is kept in the store and comes back when the skill goes;
//   - a copy belongs to the user once its SKILL.md was changed;
//   - a copy that holds other changes is kept in the store before it goes.
// The program may be killed at any point: the next operation on the same folder repairs it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "skills/fingerprint.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct MountedCopy {
    std::string path;
    std::string skill_id;
    std::vector<std::string> users;      // for whom it is there: ids of agents, paths of folders
    std::vector<Fingerprint> states;     // as the store made it; several while it is being replaced
    std::optional<std::string> earlier;  // what was there before, by its name in replaced_dir

    static constexpr std::string_view record_name = "MountedCopy";
    static constexpr auto fields = core::Fields{
        core::required("path", &MountedCopy::path),
        core::required("skill_id", &MountedCopy::skill_id),
        core::required("users", &MountedCopy::users),
        core::required("states", &MountedCopy::states),
        core::defaulted("earlier", &MountedCopy::earlier),
    };
};

// Use it only while you hold lock_library.
class MountedCopies {
public:
    explicit MountedCopies(const Store& store);

    // Lists the place for a skill in an existing folder of skills: where it is, or under `name`, or
    // under the skill's id when another skill of ours has that name.
    core::Result<std::filesystem::path> reserve(const std::string& skill_id,
                                                const std::string& name,
                                                const std::filesystem::path& skills_folder,
                                                const std::string& user);
    // Copies the skill there from the library.
    core::Result<void> fill(const std::filesystem::path& place);
    // In place of filling it, or when that has failed.
    void cancel();

    // Lists a copy that is not: earlier versions kept no list. It counts when it still is what the
    // library holds, so that nothing can be lost with it.
    void adopt(const std::string& skill_id, const std::filesystem::path& path,
               const std::string& user);

    // Takes back every copy of the skill without other users, except the one at `kept`.
    core::Result<void> take_back(const std::string& skill_id, const std::string& user,
                                 const std::filesystem::path& kept = {});

private:
    MountedCopy* find(const std::filesystem::path& path);
    core::Result<void> give_back(MountedCopy& copy) const;
    core::Result<void> settle(MountedCopy& copy) const;
    core::Result<void> save() const;

    const Store& store_;
    std::vector<MountedCopy> copies_;
    std::vector<MountedCopy> before_;  // the reservation
};

}  // namespace ravo::skills
