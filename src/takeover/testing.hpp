// For tests that read start-up files of shells.
#pragma once

#include <regex>
#include <string>

namespace ravo::takeover {

// Returns the text of a start-up file without the marks at the ends of lines.
inline std::string without_marks(const std::string& text) {
    return std::regex_replace(text, std::regex(" # ravo [0-9a-f]{8}\n"), "\n");
}

}  // namespace ravo::takeover
