#include "core/json.hpp"

#include <boost/json/value.hpp>

namespace ravo::core {

const json::value* find(const json::value* from, std::string_view key) {
    const auto* object = as_object(from);
    return object ? object->if_contains(key) : nullptr;
}

json::value* find(json::value* from, std::string_view key) {
    return const_cast<json::value*>(find(static_cast<const json::value*>(from), key));
}

std::optional<std::string_view> as_text(const json::value* value) {
    if (!value || !value->is_string()) return std::nullopt;
    return std::string_view(value->get_string());
}

std::optional<std::uint64_t> as_count(const json::value* value) {
    if (!value) return std::nullopt;
    if (const auto* number = value->if_uint64()) return *number;
    if (const auto* number = value->if_int64(); number && *number >= 0) return *number;
    return std::nullopt;
}

bool is_true(const json::value* value) {
    return value && value->is_bool() && value->get_bool();
}

const json::array* as_array(const json::value* value) {
    return value ? value->if_array() : nullptr;
}

const json::object* as_object(const json::value* value) {
    return value ? value->if_object() : nullptr;
}

void erase_member(json::object& object, std::string_view key) {
    if (const auto member = object.find(key); member != object.end()) object.stable_erase(member);
}

}  // namespace ravo::core
