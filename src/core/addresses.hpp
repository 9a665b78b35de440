// Finds logins inside addresses, such as "me:secret" in "https://me:secret@example.com".
#pragma once

#include <string_view>
#include <vector>

namespace ravo::core {

// Returns every login as a part of `text`, in the order of the text.
std::vector<std::string_view> logins_in_addresses(std::string_view text);

}  // namespace ravo::core
