// What a "SKILL.md" says about its skill, and what it should say.
//
// A skill is a folder with such a file. It begins with a few lines of YAML between two lines "---".
// Authors get those lines wrong in many ways, so no mistake in them makes reading the file fail.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/error.hpp"

namespace ravo::skills {

struct SkillMeta {
    std::string name;
    std::optional<std::string> description;
    std::vector<std::string> triggers;     // words that call for the skill
    std::vector<std::string> suggestions;  // to its author
};

core::Result<SkillMeta> parse_skill_meta(const std::filesystem::path& skill_md);

}  // namespace ravo::skills
