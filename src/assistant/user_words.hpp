// Checks what users type and paste, before it becomes part of a chat.
#pragma once

#include "assistant/session.hpp"

namespace ravo::assistant {

// What a message means while a command waits for a go-ahead. "Run it" can only mean the command. A
// mere "yes" may also answer a question of the assistant.
enum class Intake { Run, Yes, No, Text };
Intake intake(std::string_view text);
// The message that a chat keeps when the user agrees to a command.
inline constexpr std::string_view kNod = "写吧", kEnglishNod = "Go ahead";

// Returns the pictures in the form that models accept. Fails when there are too many pictures, or
// when one is invalid or too large.
core::Result<std::vector<MeImage>> normalize_images(std::vector<MeImage> images);

}  // namespace ravo::assistant
