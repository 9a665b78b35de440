// Where the answer begins in an event stream of any protocol.
//
// Until then an upstream has only said that it is there, and another one can still take its place.
#pragma once

#include <string_view>

namespace ravo::protocol {

enum class FirstWord { NotYet, Answer, Error };

// What the data of an event tells, when none before it told anything. A finish reason is an answer,
// too: models may have nothing to add to the results of their tools.
FirstWord first_word_in(std::string_view data);

}  // namespace ravo::protocol
