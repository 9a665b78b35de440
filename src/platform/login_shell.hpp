// Finds the user's login shell and its start-up file, and quotes text for shells.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/environment.hpp"

namespace ravo::platform {

// Sets SHELL when it is missing, as in a container. The system's list of users names the user's
// shell.
void complete_shell(core::Environment& environment);

// Sets ZDOTDIR when zsh sets it by itself, in ".zshenv": a program that was started from the
// desktop doesn't have it. Starts zsh to ask for it.
void complete_zsh_folder(core::Environment& environment, const std::filesystem::path& home);

// Returns the file that a new interactive shell reads. For an unknown shell it is that of zsh.
std::filesystem::path shell_rc_path(const core::Environment& environment,
                                    const std::filesystem::path& home);

// Returns the last file that a login shell reads, such as those of tmux and ssh. It may leave out
// the file from shell_rc_path(), or change variables after it. Empty when the shell has no such
// file.
std::filesystem::path login_file_path(const core::Environment& environment,
                                      const std::filesystem::path& home);

// Returns the number of the last line that the user's shell runs in its start-up file, or 0 when
// the shell can't tell. This runs the file.
std::size_t last_line_read(const core::Environment& environment,
                           const std::filesystem::path& start_up_file);

// Returns the PATH of a new terminal. The user's start-up file may add folders to it. Returns the
// PATH of `environment` when the shell doesn't tell. This runs the file.
std::string path_in_new_terminal(const core::Environment& environment);

// Quotes a text, so that POSIX shells read it as one word.
std::string shell_quoted(std::string_view text);
// Does the same, but leaves out the quotes when they are not needed. Most addresses and keys don't
// need them.
std::string shell_word(const std::string& text);

}  // namespace ravo::platform
