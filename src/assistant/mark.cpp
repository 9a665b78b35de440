#include "assistant/mark.hpp"

#include <fmt/format.h>

#include "core/random.hpp"
#include "core/text.hpp"

namespace ravo::assistant {

std::string new_mark() {
    return "run-" + core::new_uuid_digits().substr(0, 6);
}

std::string with_mark(std::string_view text, std::string_view mark) {
    return core::replace_all(std::string(text), "```bash run", fmt::format("```bash {}", mark));
}

std::string without_mark(std::string text, std::string_view mark) {
    // If "run" took its place, "run-3f9a2c-3f9a2c" would become the mark.
    return core::replace_all(std::move(text), mark, "(run)");
}

bool opens_with_mark(std::string_view text, std::string_view mark) {
    return core::trim(text.substr(0, text.find('\n'))).ends_with(mark);
}

}  // namespace ravo::assistant
