// Which commands of the model run at once, and which wait for the user's go-ahead.
//
// The model may have been talked into anything by a file or a page that it read. So a command that
// can't be told apart from a harmful one counts as harmful, and there is no mode in which the disk
// is erased without a question.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::assistant {

enum class MeAuthMode {
    Ask,     // only what reads runs at once
    Auto,    // writing does too, but not deleting, and nothing that touches the system
    Trusted  // all but catastrophes
};

// What pages send and people type; anything unknown is Ask.
MeAuthMode parse_auth_mode(std::optional<std::string_view> text);
std::string_view auth_mode_name(MeAuthMode mode);

// Whether the command may do more than look around.
bool command_needs_confirm(std::string_view command);
// Whether it runs without a question all the same.
bool should_auto_run(MeAuthMode mode, std::string_view command);

bool is_catastrophic(std::string_view command);

}  // namespace ravo::assistant
