/*
 * Builds three files into the program's read-only data and finds them by name, without copying:
 * the results are views of that data.
 */
#include "pages/pages.hpp"

#include <algorithm>

// The assembler puts the content of a file here, between two symbols.
#define RAVO_EMBED(name, file)                                              \
    asm(".pushsection .rodata\n"                                            \
        "ravo_page_" #name ":\n.incbin \"" RAVO_PAGES "/" file              \
        "\"\n"                                                              \
        "ravo_page_" #name                                                  \
        "_end:\n.byte 0\n"                                                  \
        ".popsection");                                                     \
    extern "C" [[gnu::visibility("hidden")]] const char ravo_page_##name[]; \
    extern "C" [[gnu::visibility("hidden")]] const char ravo_page_##name##_end[]

// The first argument becomes part of two symbols, here ravo_page_index and ravo_page_index_end, so
// it must be unique.
RAVO_EMBED(index, "index.html");
RAVO_EMBED(script, "app.js");
RAVO_EMBED(style, "app.css");

namespace ravo::pages {
namespace {

struct Entry {
    std::string_view path, content_type;
    const char *begin, *end;
};
// Three names share the bytes of index.html, so the page is stored once.
const Entry kFiles[] = {
    {"index.html", "text/html; charset=utf-8", ravo_page_index, ravo_page_index_end},
    {"overlay.html", "text/html; charset=utf-8", ravo_page_index, ravo_page_index_end},
    {"menu.html", "text/html; charset=utf-8", ravo_page_index, ravo_page_index_end},
    {"app.js", "text/javascript; charset=utf-8", ravo_page_script, ravo_page_script_end},
    {"app.css", "text/css; charset=utf-8", ravo_page_style, ravo_page_style_end},
};

}  // namespace

std::optional<EmbeddedFile> embedded_file(std::string_view path) {
    // For an empty path or "//" the search returns npos, which min() turns into the size, as
    // remove_prefix() must not get more. So "//app.js" becomes "app.js", and "//" becomes empty.
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    if (path.empty()) path = "index.html";
    const auto* file = std::ranges::find(kFiles, path, &Entry::path);
    if (file == std::end(kFiles)) return std::nullopt;
    // The end symbol stands before the added zero byte, so the content doesn't include it.
    return EmbeddedFile{{file->begin, file->end}, file->content_type};
}

}  // namespace ravo::pages
