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

using FileText = std::optional<std::string>;  // unset when there is no file

// Anything but a missing file that can't be read as text is a failure: what is in it must not be
// written over.
core::Result<FileText> read_owned_text(const std::filesystem::path& path);

// The copies beside a file, the oldest first.
std::vector<std::filesystem::path> copies_of(const std::filesystem::path& path);
// The newest of them that `is_it` picks by its text.
std::optional<std::string> find_copy(const std::filesystem::path& path,
                                     const std::function<bool(const std::string&)>& is_it);

core::Result<void> replace_and_keep(const std::filesystem::path& path, const FileText& old,
                                    std::string_view text, const core::Clock& clock,
                                    const core::ReplaceTexts& texts = {});

// The end of a takeover: `before` takes the place of the text of now, or nothing does when there
// was no file. Copies go that hold nothing more than `before`: `is_takeover_of` tells whether a
// takeover of the first text makes the second one.
core::Result<void> give_back_file(const std::filesystem::path& path, const std::string& now,
                                  const FileText& before,
                                  bool (*is_takeover_of)(const std::string& before,
                                                         const std::string& after),
                                  const core::Clock& clock);

}  // namespace ravo::takeover
