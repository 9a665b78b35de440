// Reads the "SKILL.md" of a skill, and suggests improvements to it.
//
// A skill is a folder with such a file. The file begins with a few lines of YAML between two lines
// "---". Many authors make mistakes in these lines, so no mistake in them makes reading the file
// fail.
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
    std::vector<std::string> triggers;     // words for which agents use the skill
    std::vector<std::string> suggestions;  // for its author
};

core::Result<SkillMeta> parse_skill_meta(const std::filesystem::path& skill_md);

}  // namespace ravo::skills
