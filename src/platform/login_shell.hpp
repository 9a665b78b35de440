// The user's login shell, as far as we write into its start-up file or give it something to run.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/environment.hpp"

namespace ravo::platform {

// Programs that no login started, as in a container, have no SHELL. The system knows the user's.
void complete_shell(core::Environment& environment);

// The file that new interactive shells read. zsh's when the shell is unknown.
std::filesystem::path shell_rc_path(const core::Environment& environment,
                                    const std::filesystem::path& home);

// A text as one word for POSIX shells.
std::string shell_quoted(std::string_view text);

}  // namespace ravo::platform
