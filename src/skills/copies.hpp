// Copies skills into the folders of agents, and removes these copies again.
//
// An agent reads every folder inside its folder of skills, and most of them belong to the user. So
// the store lists the folders that it has made in "copies.json", with their real paths. Several
// agents may use the same folder, and an agent may change to another one. Nothing of the user is
// ever lost:
//   - A folder that a skill replaces is kept in the store until the skill is removed.
//   - When the user changes SKILL.md in a copy, the copy belongs to the user.
//   - When other files in a copy were changed, the copy is kept in the store before it is removed.
// If the program is killed meanwhile, the next operation on the same folder repairs it.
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
    std::vector<std::string> users;      // ids of agents, or paths of folders
    std::vector<Fingerprint> states;     // as the store made it; several while it is being replaced
    std::optional<std::string> earlier;  // the name in replaced_dir of the folder before it

    static constexpr std::string_view record_name = "MountedCopy";
    static constexpr auto fields = core::Fields{
        core::required("path", &MountedCopy::path),
        core::required("skill_id", &MountedCopy::skill_id),
        core::required("users", &MountedCopy::users),
        core::required("states", &MountedCopy::states),
        core::defaulted("earlier", &MountedCopy::earlier),
    };
};

// Hold lock_library as long as you use this.
class MountedCopies {
public:
    explicit MountedCopies(const Store& store);

    // Adds the place for a skill to the list and returns it. An existing copy keeps its place. A
    // new one is called `name`, or the skill's id when another skill has that name.
    core::Result<std::filesystem::path> reserve(const std::string& skill_id,
                                                const std::string& name,
                                                const std::filesystem::path& skills_folder,
                                                const std::string& user);
    // Copies the skill from the library to its place.
    core::Result<void> fill(const std::filesystem::path& place);
    // Undoes reserve(), when fill() is not called or has failed.
    void cancel();

    // Adds an existing copy to the list, because earlier versions had no list. Only does so when
    // the copy is equal to the skill in the library. So nothing is lost when it is removed.
    void adopt(const std::string& skill_id, const std::filesystem::path& path,
               const std::string& user);

    // Removes this user from all copies of the skill, except the one at `kept`. Removes copies
    // without other users.
    core::Result<void> take_back(const std::string& skill_id, const std::string& user,
                                 const std::filesystem::path& kept = {});

private:
    MountedCopy* find(const std::filesystem::path& path);
    core::Result<void> give_back(MountedCopy& copy) const;
    core::Result<void> settle(MountedCopy& copy) const;
    core::Result<void> save() const;

    const Store& store_;
    std::vector<MountedCopy> copies_;
    std::vector<MountedCopy> before_;  // the list before reserve()
};

}  // namespace ravo::skills
