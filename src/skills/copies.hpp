// Copies skills into the folders of agents, and removes these copies again.
//
// An agent reads every folder inside its folder of skills, and most of them belong to the user. So
// the store lists the folders that it has made in "copies.json", with their real paths. Several
// agents may use the same folder, and an agent may change to another one. What the user had in the
// place of a copy comes back when the copy goes.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "skills/keeping.hpp"

namespace ravo::skills {

struct MountedCopy {
    std::string path;
    std::string skill_id;
    std::vector<std::string> users;      // ids of agents, or paths of folders
    std::vector<Digest> states;          // as the store made it
    std::optional<std::string> earlier;  // the name in replaced_dir of what the user had here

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

    // Copies a skill from the library into a folder of skills, and returns its place there. An
    // existing copy is replaced. A new one is called `name`, or the skill's id when another skill
    // has that name.
    core::Result<std::filesystem::path> put(const std::string& skill_id, const std::string& name,
                                            const std::filesystem::path& skills_folder,
                                            const std::string& user);

    // Adds an existing copy to the list, because earlier versions had no list. A folder that is not
    // equal to the skill in the library counts as the user's.
    void adopt(const std::string& skill_id, const std::filesystem::path& path,
               const std::string& user);

    // Removes this user from all copies of the skill, except the one at `kept`. Removes copies
    // without other users.
    core::Result<void> take_back(const std::string& skill_id, const std::string& user,
                                 const std::filesystem::path& kept = {});

private:
    MountedCopy* find(const std::filesystem::path& path);
    bool is_waiting(const MountedCopy& copy) const;
    core::Result<void> remove(const MountedCopy& copy) const;
    core::Result<void> save() const;

    const Store& store_;
    std::vector<MountedCopy> copies_;
};

}  // namespace ravo::skills
