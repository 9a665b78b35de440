// Finds the skills in a clone: folders with a file "SKILL.md". What is below one belongs to it.
//
// Strangers made the clone. Links count as far as they stay in it, and however they are laid, the
// search comes to an end.
#pragma once

#include <filesystem>
#include <limits>
#include <string>
#include <vector>

namespace ravo::skills {

struct SearchLimits {
    bool whole_clone = false;                       // the clone itself may be a skill
    bool hidden = true;                             // also in folders whose names begin with "."
    int deepest = std::numeric_limits<int>::max();  // folders from the clone to a skill
    std::size_t most = std::numeric_limits<std::size_t>::max();
};

struct FoundSkill {
    std::filesystem::path folder;
    std::string relative_path;  // in the clone, with "/" between folders; empty for the clone
};

// In the order of the file system.
std::vector<FoundSkill> find_skills(const std::filesystem::path& clone,
                                    const SearchLimits& limits = {});

}  // namespace ravo::skills
