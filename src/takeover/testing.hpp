// For tests that read start-up files of shells.
#pragma once

#include <regex>
#include <string>

namespace ravo::takeover {

// Returns the text of a start-up file without the marks at the ends of lines.
inline std::string without_marks(const std::string& text) {
    return std::regex_replace(text, std::regex(" # ravo [0-9a-f]{8}\n"), "\n");
}

// The line of a start-up file that lets agents reach the gateway without a proxy.
constexpr char kDirectLine[] =
    "export no_proxy=\"${no_proxy:-${NO_PROXY:-localhost}}\",'127.0.0.1' "
    "NO_PROXY=\"${NO_PROXY:-${no_proxy:-localhost}}\",'127.0.0.1'\n";

}  // namespace ravo::takeover
