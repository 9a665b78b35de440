// Finds out what an event or a whole answer says, in any protocol.
//
// Until the first word of an answer, the upstream has said nothing of use, and another upstream can
// still take its place.
#pragma once

#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

// What an event says, from the lightest word to the heaviest.
enum class FirstWord {
    NotYet,
    End,      // the answer ends as usual
    Thought,  // the model thinks
    Answer,   // a text, a call, or an end that tells the client something, such as a reached limit
    Error
};

// Judges the data of one event, or a whole answer.
FirstWord first_word_in(const json::value& answer);
FirstWord first_word_in(std::string_view data);

}  // namespace ravo::protocol
