// Finds out where the answer begins in an event stream of any protocol.
//
// Before that, the upstream has said nothing of use, and another upstream can still take its place.
#pragma once

#include <string_view>

namespace ravo::protocol {

enum class FirstWord { NotYet, Answer, Error };

// Judges the data of one event, when no event before it said anything. A finish reason counts as an
// answer, because models may have nothing to add to the results of their tools.
FirstWord first_word_in(std::string_view data);

}  // namespace ravo::protocol
