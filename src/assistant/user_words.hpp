// What users type and paste, before it becomes part of a chat.
#pragma once

#include "assistant/session.hpp"

namespace ravo::assistant {

// How a message is meant while a command waits for a go-ahead.
enum class Intake { Yes, No, Text };
Intake intake(std::string_view text);

// Pictures in the one form that models take, or what is wrong with them.
core::Result<std::vector<MeImage>> normalize_images(std::vector<MeImage> images);

}  // namespace ravo::assistant
