// The pages of window and console, as they were built into this program.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::pages {

struct EmbeddedFile {
    std::string_view content;
    std::string_view content_type;
};

// What lies under the path of an address; slashes before it don't count, and none at all is the
// first page. Nothing else than the pages can be reached this way.
std::optional<EmbeddedFile> embedded_file(std::string_view path);

}  // namespace ravo::pages
