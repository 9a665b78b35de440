#include "skills/fingerprint.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <optional>
#include <vector>

#include "core/random.hpp"
#include "net/digest.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;

bool is_left_behind(const fs::path& name) {
    return name == "__pycache__" || name == "node_modules" || name == ".DS_Store";
}

// Reads the file in pieces, because it may be larger than the memory.
std::optional<std::string> digest(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::string piece(1 << 16, '\0');
    net::Sha256 digest;
    while (file) {
        file.read(piece.data(), static_cast<std::streamsize>(piece.size()));
        digest.add(std::string_view(piece).substr(0, static_cast<std::size_t>(file.gcount())));
    }
    return file.eof() ? std::optional(digest.finish()) : std::nullopt;
}

std::string describe(const fs::path& entry) {
    std::error_code error;
    const auto type = fs::symlink_status(entry, error).type();
    if (type == fs::file_type::symlink) return "link " + fs::read_symlink(entry, error).string();
    if (type != fs::file_type::regular) return "other";
    return digest(entry).value_or(core::new_uuid());
}

void list(const fs::path& folder, const fs::path& below, std::vector<std::string>& lines) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        const fs::path name = entry->path().filename();
        if (is_left_behind(name)) continue;
        if (entry->symlink_status(error).type() == fs::file_type::directory)
            list(entry->path(), below / name, lines);
        else
            lines.push_back(fmt::format("{} {}\n", (below / name).string(), describe(*entry)));
    }
    if (error) lines.push_back(core::new_uuid());
}

}  // namespace

Fingerprint fingerprint(const fs::path& folder) {
    std::vector<std::string> lines;
    list(folder, {}, lines);
    std::ranges::sort(lines);
    std::string all;
    for (const auto& line : lines) all += line;
    std::error_code error;
    const fs::path skill_md = folder / "SKILL.md";
    return {fs::exists(skill_md, error) ? describe(skill_md) : "", net::sha256(all)};
}

}  // namespace ravo::skills
