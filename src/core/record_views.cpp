#include "core/record_views.hpp"

namespace ravo::core {

json::value with_masked_keys(const json::value& stored) {
    if (const auto* list = stored.if_array()) {
        json::array shown;
        for (const auto& item : *list) shown.push_back(with_masked_keys(item));
        return shown;
    }
    const auto* record = stored.if_object();
    if (!record) return stored;
    json::object shown;
    for (const auto& [name, value] : *record) {
        shown.emplace(name, with_masked_keys(value));
        if (const auto* key = value.if_string(); key && name == "key")
            shown.emplace("keyMasked", mask_secret(std::string_view(*key)));
    }
    return shown;
}

}  // namespace ravo::core
