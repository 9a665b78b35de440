// The pages of the window and the console, which are built into the program.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::pages {

struct EmbeddedFile {
    std::string_view content;
    std::string_view content_type;
};

// Returns the file for the path of an address. Slashes at the beginning are ignored, and an empty
// path means the first page. Only the pages can be reached in this way.
std::optional<EmbeddedFile> embedded_file(std::string_view path);

}  // namespace ravo::pages
