// The sentences of a text, in Chinese and English, and the words that they begin with.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

// Each with its mark and without the blanks around it. A line ends one, too, but a list belongs to
// the line above it that ends in a colon.
std::vector<std::string_view> sentences(std::string_view text);
// Returns the sentences that are certainly the user's own. What follows a line break, a colon or an
// open quotation mark may be a pasted text.
std::vector<std::string_view> own_sentences(std::string_view message);

// Returns the text in lower case, with plain apostrophes.
std::string simplified(std::string_view text);

using Words = std::initializer_list<std::string_view>;
// Takes one of the words away from the beginning. The first that fits is taken.
bool take_beginning(std::string_view& text, Words words);
// Where the first of them stands; `npos` when none does.
std::size_t find_first(std::string_view text, Words words);

}  // namespace ravo::assistant
