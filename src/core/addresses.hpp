// Finds logins inside addresses, such as "me:secret" in "https://me:secret@example.com".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ravo::core {

// Returns every login as a part of `text`, in the order of the text.
std::vector<std::string_view> logins_in_addresses(std::string_view text);

// Turns "https://me:secret@example.com" into "https://example.com", wherever it stands.
void remove_logins(std::string& text);

}  // namespace ravo::core
