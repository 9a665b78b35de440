// Files of other programs: reading one, and replacing one while the old text stays beside it, in
// "NAME.ravo-MILLISECONDS.bak".
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "core/files.hpp"

namespace ravo::takeover {

// The text of a file, unset when there is none. Anything else that can't be read as text is a
// failure: what is in it must not be written over.
core::Result<std::optional<std::string>> read_owned_text(const std::filesystem::path& path);

// The copies beside a file, the oldest first.
std::vector<std::filesystem::path> copies_of(const std::filesystem::path& path);
// The newest of them that `is_it` picks by its text.
std::optional<std::string> find_copy(const std::filesystem::path& path,
                                     const std::function<bool(const std::string&)>& is_it);

enum class OldCopy {
    Wanted,   // without it the file is replaced all the same
    Required  // the old text is of no use to us but may be to its owner
};
core::Result<void> replace_and_keep(const std::filesystem::path& path,
                                    const std::optional<std::string>& old, std::string_view text,
                                    OldCopy copy, const core::Clock& clock,
                                    const core::ReplaceTexts& texts = {});

}  // namespace ravo::takeover
