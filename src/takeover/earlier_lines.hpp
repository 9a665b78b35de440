// Removes what earlier versions of this program wrote into start-up files of shells.
//
// Those versions wrote their lines without a mark. They also turned the user's own assignments into
// comments: ": # ravo # export KEY=1".
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "takeover/shell_exports.hpp"

namespace ravo::takeover {

// Tells whether a takeover has set this variable to this value.
using KnownValue = std::function<bool(const std::string& name, const std::string& value)>;

// Returns the text as the user wrote it. Each line that a takeover wrote is replaced by
// `in_its_place`.
std::string without_earlier_lines(std::string_view text, ShellSyntax syntax,
                                  const KnownValue& is_ours, std::string_view in_its_place);

}  // namespace ravo::takeover
