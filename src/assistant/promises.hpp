// Work that a reply speaks of and doesn't do.
//
// The model is asked again then. That costs a call, and an eager model may do what the user never
// asked for. So a reply counts as an answer unless it clearly is none.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

// "I'll create the file now.", and nothing more. What has been told or written meanwhile is an
// answer, and so are offers.
bool announces_work(std::string_view reply);

// The files that a reply says it has made. An empty name stands for one that it doesn't name.
std::vector<std::string> claimed_files(std::string_view reply);

// Whether the text has the word "file" or the name of a file.
bool speaks_of_file(std::string_view text);

}  // namespace ravo::assistant
