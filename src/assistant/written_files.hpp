// Which files a command has written, and what is in them now: the model goes on from that and not
// from what it meant to write.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

// In the order in which they are found, each once.
std::vector<std::string> extract_write_paths(std::string_view command);

// A command that shows the beginnings of the files that `command` has written; nothing when there
// are none. It runs where `command` ran.
std::optional<std::string> build_verify_command(std::string_view command, std::string_view home);

}  // namespace ravo::assistant
