// Takes a skill that an agent has into the library. The agent keeps it.
#pragma once

#include <string_view>

#include "skills/hub.hpp"

namespace ravo::skills {

core::Result<LocalSkillView> import_skill_to_library(const Store& store, std::string_view source);

}  // namespace ravo::skills
