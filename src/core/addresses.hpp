// Logins that people write into addresses: "me:secret" in "https://me:secret@example.com".
#pragma once

#include <string_view>
#include <vector>

namespace ravo::core {

// Parts of the text, in its order.
std::vector<std::string_view> logins_in_addresses(std::string_view text);

}  // namespace ravo::core
