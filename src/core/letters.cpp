#include "core/letters.hpp"

#include <algorithm>

#include "core/json.hpp"

namespace ravo::core {
namespace {

// Returns the length of the escaped letter at the start of a text, or 0 when there is none. The
// letter may have several backslashes, because a JSON text may be quoted inside another one.
std::size_t escaped_letter(std::string_view text) {
    constexpr std::size_t kCode = 5;  // "u4f60"
    const auto slashes = text.find_first_not_of('\\');
    if (slashes == 0 || slashes == text.npos) return 0;
    const std::string_view code = text.substr(slashes, kCode);
    const bool is_letter = code.size() == kCode && code[0] == 'u' &&
                           code.find_first_not_of("0123456789abcdefABCDEF", 1) == code.npos &&
                           !(code.starts_with("u00") && code[3] < '8');
    return is_letter ? slashes + kCode : 0;
}

}  // namespace

std::string unescape_letters(std::string_view text) {
    std::string plain;
    for (std::size_t at; (at = text.find('\\')) != text.npos;) {
        plain += text.substr(0, at);
        text.remove_prefix(at);
        std::string escaped;  // together, because some letters take two
        while (const auto length = escaped_letter(text)) {
            escaped.append("\\").append(text.substr(length - 5, 5));
            text.remove_prefix(length);
        }
        if (!escaped.empty()) {
            plain += parse_json('"' + escaped + '"').value().get_string();
            continue;
        }
        const auto slashes = std::min(text.find_first_not_of('\\'), text.size());
        plain += text.substr(0, slashes);
        text.remove_prefix(slashes);
    }
    return plain.append(text);
}

}  // namespace ravo::core
