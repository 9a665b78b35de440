// What the user wants, as far as their words tell.
#pragma once

#include <string_view>

namespace ravo::assistant {

// "How do I publish a package?": nothing is to be changed. When in doubt, that is so.
bool only_asks(std::string_view message);
// "Write a page", but not "write a letter".
bool asks_for_file(std::string_view message);
// "Write a letter", "translate this": the answer speaks for the user.
bool asks_for_words(std::string_view message);

}  // namespace ravo::assistant
