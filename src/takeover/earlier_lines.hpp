// What earlier versions left in start-up files of shells.
//
// They wrote their lines without a mark, and put the user's own assignments out of force behind
// one: ": # ravo # export KEY=1".
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "takeover/shell_exports.hpp"

namespace ravo::takeover {

// Knows the assignments that takeovers wrote by what they set.
using KnownValue = std::function<bool(const std::string& name, const std::string& value)>;

// The text with the user's lines back in force and without those of takeovers. Where one of these
// was, `in_its_place` is.
std::string without_earlier_lines(std::string_view text, ShellSyntax syntax,
                                  const KnownValue& is_ours, std::string_view in_its_place);

}  // namespace ravo::takeover
