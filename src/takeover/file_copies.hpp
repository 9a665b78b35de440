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

// Reads a file. It fails when there is one that can't be read as text, because such a file must not
// be written over.
core::Result<FileText> read_owned_text(const std::filesystem::path& path);

// The copies beside a file, the oldest first.
std::vector<std::filesystem::path> copies_of(const std::filesystem::path& path);
// The newest of them that `is_it` picks by its text.
std::optional<std::string> find_copy(const std::filesystem::path& path,
                                     const std::function<bool(const std::string&)>& is_it);

core::Result<void> replace_and_keep(const std::filesystem::path& path, const FileText& old,
                                    std::string_view text, const core::Clock& clock,
                                    const core::ReplaceTexts& texts = {});

// Ends a takeover: writes the text from before it, or removes the file when there was none. Then it
// removes the copies that hold nothing else. `is_takeover_of` tells whether a takeover turns the
// first text into the second.
core::Result<void> give_back_file(const std::filesystem::path& path, const std::string& now,
                                  const FileText& before,
                                  bool (*is_takeover_of)(const std::string& before,
                                                         const std::string& after),
                                  const core::Clock& clock);

}  // namespace ravo::takeover
