// The mark of a command that is to run now: its block opens with "```bash run-3f9a2c".
//
// The model learns the mark from its prompt. It must not copy the mark from a file, a commit or a
// pasted text. So each conversation has its own mark, and the program removes it from all other
// texts that the model reads.
#pragma once

#include <string>
#include <string_view>

namespace ravo::assistant {

std::string new_mark();

// Returns a text of the program for the model, with the mark in place of each "run" behind
// "```bash".
std::string with_mark(std::string_view text, std::string_view mark);
// Returns a text of any other origin without the mark.
std::string without_mark(std::string text, std::string_view mark);

// Whether the text that begins here opens a block with the mark.
bool opens_with_mark(std::string_view text, std::string_view mark);

}  // namespace ravo::assistant
