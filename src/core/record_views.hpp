// Reads and writes records in other forms. Each form is made from the record's own description.
#pragma once

#include "core/record.hpp"
#include "core/text.hpp"

namespace ravo::core {

// Changes the fields of `record` that `changes` names. The others stay. View gives the names of the
// fields that may change, and has no members of its own:
//
//     struct GatewaySettings : AppConfig {
//         static constexpr std::string_view record_name = "GatewaySettingsInput";
//         static constexpr auto fields = Fields{core::defaulted("port", &AppConfig::port),
//         ...};
//     };
//
// A null in `changes` changes nothing. When one value is invalid, no field changes.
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

// Changes for change_fields, as the argument of a command. Reading them checks every value.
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
    // An array holds the values in the order of View's fields. It may be shorter when all missing
    // fields are Defaulted.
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

// Writes a stored record for pages. Behind each "key" it adds "keyMasked". Pages show the masked
// key, and use the full one to copy it or to send it back.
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
