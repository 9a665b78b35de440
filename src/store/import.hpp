// Takes a skill that an agent has into the library. The agent keeps it.
#pragma once

#include <string_view>

#include "store/hub.hpp"

namespace ravo::store {

core::Result<LocalSkillView> import_skill_to_library(const Store& store, std::string_view source);

}  // namespace ravo::store
