#include "core/addresses.hpp"

#include <algorithm>

namespace ravo::core {

std::vector<std::string_view> logins_in_addresses(std::string_view text) {
    std::vector<std::string_view> logins;
    for (std::size_t at = 0; (at = text.find("://", at)) != text.npos;) {
        at += 3;
        const auto end = std::min(text.find_first_of("/?# \t\r\n\"'", at), text.size());
        const auto host = text.substr(at, end - at);
        if (const auto sign = host.rfind('@'); sign != host.npos)
            logins.push_back(host.substr(0, sign));
    }
    return logins;
}

void remove_logins(std::string& text) {
    const auto logins = logins_in_addresses(text);
    for (auto login = logins.rbegin(); login != logins.rend(); ++login)
        text.erase(login->data() - text.data(), login->size() + 1);
}

}  // namespace ravo::core
