// What users type and paste, before it becomes part of a chat.
#pragma once

#include "assistant/session.hpp"

namespace ravo::assistant {

// How a message is meant while a command waits for a go-ahead.
enum class Intake { Yes, No, Text };
Intake intake(std::string_view text);
// The message that a chat keeps when the user agrees to a command.
inline constexpr std::string_view kNod = "写吧", kEnglishNod = "Go ahead";

// Pictures in the one form that models take, or what is wrong with them.
core::Result<std::vector<MeImage>> normalize_images(std::vector<MeImage> images);

}  // namespace ravo::assistant
