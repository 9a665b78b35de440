// Other looks at a record, made from the record's own description.
#pragma once

#include "core/record.hpp"
#include "core/text.hpp"

namespace ravo::core {

// Changes what is given in `changes`, under the names of View, and leaves the rest. View has no
// members of its own, only other names for some of the record's:
//
//     struct GatewaySettings : AppConfig {
//         static constexpr std::string_view record_name = "GatewaySettingsInput";
//         static constexpr auto fields = Fields{core::defaulted("port", &AppConfig::port),
//         ...};
//     };
//
// Null counts as not given. When a value is refused, nothing has changed.
template <class View, class Record>
Result<void> change_fields(Record& record, const json::object& changes) {
    json::object given;
    for (const auto& member : changes)
        if (!member.value().is_null()) given.insert(member);
    View changed;
    static_cast<Record&>(changed) = record;
    if (auto refused = read_members(given, field_table<View>(), &changed)) return *refused;
    record = std::move(static_cast<Record&>(changed));
    return {};
}

// Such changes as an argument; reading them fails with what is wrong with them.
template <class View>
struct Changes {
    json::object given;

    bool has(std::string_view key) const {
        const auto* value = given.if_contains(key);
        return value && !value->is_null();
    }
    template <class Record>
    Result<void> apply_to(Record& record) const {
        return change_fields<View>(record, given);
    }
};

template <class View>
struct Codec<Changes<View>> {
    // An array gives the fields in their order. It may end where the rest is Defaulted.
    static Result<Changes<View>> read(const json::value& value) {
        Changes<View> changes;
        const FieldTable fields = field_table<View>();
        if (const auto* object = value.if_object())
            changes.given = *object;
        else if (!value.is_array())
            return read_error::wrong_type(value, "struct " + std::string(View::record_name));
        else if (value.get_array().size() > fields.size())
            return read_error::too_long(value.get_array().size());
        else
            for (std::size_t i = 0; i < value.get_array().size(); ++i)
                changes.given.emplace(fields[i].key, value.get_array()[i]);
        View tried;
        if (auto refused = changes.apply_to(tried); !refused) return refused.error();
        const std::size_t count = value.is_array() ? value.get_array().size() : fields.size();
        if (count < fields.size() && fields[count].presence != Presence::Defaulted)
            return read_error::wrong_length(count, View::record_name, fields.size());
        return changes;
    }
};

// A stored record as pages list it: "keyMasked", to show, stands behind each "key", which they copy
// and send back.
template <class Record>
struct WithMaskedKeys {
    Record record;
};

json::value with_masked_keys(const json::value& stored);

template <class Record>
struct Codec<WithMaskedKeys<Record>> {
    static json::value write(const WithMaskedKeys<Record>& shown) {
        return with_masked_keys(to_value(shown.record));
    }
};

}  // namespace ravo::core
