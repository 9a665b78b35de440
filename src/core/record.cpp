#include "core/record.hpp"

#include <fmt/format.h>

namespace ravo::core::read_error {

std::string describe(const json::value& found) {
    switch (found.kind()) {
        case json::kind::null:
            return "null";
        case json::kind::bool_:
            return fmt::format("boolean `{}`", found.get_bool());
        case json::kind::int64:
            return fmt::format("integer `{}`", found.get_int64());
        case json::kind::uint64:
            return fmt::format("integer `{}`", found.get_uint64());
        case json::kind::double_:
            return fmt::format("floating point `{}`", number_text(found.get_double()));
        case json::kind::string:
            return "string " + quoted(found.get_string());
        case json::kind::array:
            return "sequence";
        case json::kind::object:
            return "map";
    }
    return "";
}

Error wrong_type(const json::value& found, std::string_view expected) {
    return {fmt::format("invalid type: {}, expected {}", describe(found), expected)};
}

Error out_of_range(const json::value& found, std::string_view expected) {
    return {fmt::format("invalid value: {}, expected {}", describe(found), expected)};
}

Error missing_field(std::string_view key) {
    return {fmt::format("missing field `{}`", key)};
}

Error repeated_field(std::string_view key) {
    return {fmt::format("duplicate field `{}`", key)};
}

Error wrong_length(std::size_t length, std::string_view record, std::size_t fields) {
    return {fmt::format("invalid length {}, expected struct {} with {} element{}", length, record,
                        fields, fields == 1 ? "" : "s")};
}

Error too_long(std::size_t length) {
    return {fmt::format("invalid length {}, expected fewer elements in array", length)};
}

Error unknown_variant(std::string_view text, const std::vector<std::string_view>& accepted) {
    std::string names;
    for (const auto name : accepted) {
        if (!names.empty()) names += accepted.size() == 2 ? " or " : ", ";
        names += fmt::format("`{}`", name);
    }
    if (accepted.size() > 2) names = "one of " + names;
    return {fmt::format("unknown variant `{}`, expected {}", text, names)};
}

}  // namespace ravo::core::read_error
