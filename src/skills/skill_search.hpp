// Finds the skills in a clone. A skill is a folder with a file "SKILL.md". Folders below it belong
// to it.
//
// The clone comes from strangers. Links are only followed inside the clone, and the search always
// ends, even if links form a circle.
#pragma once

#include <filesystem>
#include <limits>
#include <string>
#include <vector>

namespace ravo::skills {

struct SearchLimits {
    bool whole_clone = false;  // true: the clone itself may be a skill
    bool hidden = true;        // true: also searches folders whose names begin with "."
    int deepest = std::numeric_limits<int>::max();  // how many folders below the clone
};

struct FoundSkill {
    std::filesystem::path folder;
    std::string relative_path;  // the path in the clone, with "/"; empty for the clone itself
};

// Returns the skills in the order of the file system.
std::vector<FoundSkill> find_skills(const std::filesystem::path& clone,
                                    const SearchLimits& limits = {});

}  // namespace ravo::skills
