// The user's login shell, as far as we write into its start-up file.
#pragma once

#include <filesystem>

#include "core/environment.hpp"

namespace ravo::platform {

// The file that new interactive shells read. zsh's when the shell is unknown.
std::filesystem::path shell_rc_path(const core::Environment& environment,
                                    const std::filesystem::path& home);

}  // namespace ravo::platform
