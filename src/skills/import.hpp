// Copies a skill from an agent's folder into the library. The agent keeps its skill.
#pragma once

#include <string_view>

#include "skills/hub.hpp"

namespace ravo::skills {

core::Result<LocalSkillView> import_skill_to_library(const Store& store, std::string_view source);

}  // namespace ravo::skills
