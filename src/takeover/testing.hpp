// For tests that read start-up files of shells.
#pragma once

#include <regex>
#include <string>

namespace ravo::takeover {

// The lines of takeovers without the marks by which they are known.
inline std::string without_marks(const std::string& text) {
    return std::regex_replace(text, std::regex(" # ravo [0-9a-f]{8}\n"), "\n");
}

}  // namespace ravo::takeover
