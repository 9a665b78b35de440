// Reads and replaces files of other programs. When a file is replaced, its old text is kept beside
// it in "NAME.ravo-MILLISECONDS.bak".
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

using core::FileText;

// Returns the text of a file, or nothing when there is no file. Fails when the file can't be read
// as text: such a file must not be replaced.
core::Result<FileText> read_owned_text(const std::filesystem::path& path);

// Returns the copies beside a file, the oldest first.
std::vector<std::filesystem::path> copies_of(const std::filesystem::path& path);
// Returns the text of the newest copy for which `is_it` returns true.
std::optional<std::string> find_copy(const std::filesystem::path& path,
                                     const std::function<bool(const std::string&)>& is_it);

core::Result<void> replace_and_keep(const std::filesystem::path& path, const FileText& old,
                                    std::string_view text, const core::Clock& clock,
                                    const core::ReplaceTexts& texts = {});

// Gives a file its text from before the takeover. Removes the file if it did not exist before. Also
// removes the copies that hold only this text, or this text with the changes of a takeover.
// `is_takeover_of` returns whether a takeover made the text `after` from the text `before`.
core::Result<void> give_back_file(const std::filesystem::path& path, const std::string& now,
                                  const FileText& before,
                                  bool (*is_takeover_of)(const std::string& before,
                                                         const std::string& after),
                                  const core::Clock& clock);

}  // namespace ravo::takeover
