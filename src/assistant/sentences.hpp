// The sentences of a text, in Chinese and English, and the words that they begin with.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

// Returns the sentences with their marks, but without the blanks around them. The end of a line
// also ends a sentence. But when a line ends in a colon, the list below it belongs to the same
// sentence.
std::vector<std::string_view> sentences(std::string_view text);
// Returns the sentences that are certainly the user's own. The text after a line break, a colon or
// an open quotation mark may be pasted.
std::vector<std::string_view> own_sentences(std::string_view message);

// Returns the text in lower case, with plain apostrophes.
std::string simplified(std::string_view text);

using Words = std::initializer_list<std::string_view>;
// Removes one of the words from the beginning of the text. If several words fit, the first in the
// list counts. Returns whether a word was removed.
bool take_beginning(std::string_view& text, Words words);
// Returns where the first of these words begins in the text, or `npos` when the text has none.
std::size_t find_first(std::string_view text, Words words);

}  // namespace ravo::assistant
