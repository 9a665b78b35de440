// Letters that JSON texts write as numbers.
#pragma once

#include <string>
#include <string_view>

namespace ravo::core {

// Some programs write every letter that is not ASCII as "\u4f60". Returns the text with the letters
// themselves, also where one JSON text quotes another. JSON stays JSON.
std::string unescape_letters(std::string_view text);

}  // namespace ravo::core
