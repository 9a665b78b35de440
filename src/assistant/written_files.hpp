// Finds the files that a command has written, and shows the model what is in them. The model then
// continues with the real content, not with the content that it wanted to write.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

// Returns the paths that the command writes to, in the order in which they are found. Each path is
// returned once.
std::vector<std::string> extract_write_paths(std::string_view command);

// Whether the command, started in this folder, writes to a file that is already there.
bool writes_over_file(std::string_view command, const std::filesystem::path& start,
                      std::string_view home);

// Returns a command that shows the beginnings of the files that `command` has written. Returns
// nothing when `command` writes no files. The new command must run in the same folder as `command`.
std::optional<std::string> build_verify_command(std::string_view command, std::string_view home);

}  // namespace ravo::assistant
