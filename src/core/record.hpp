// One description of a record is enough to read and write it as JSON and as TOML.
//
//     struct Provider {
//         std::string name;
//         std::optional<std::string> alias;
//         bool enabled = true;
//
//         static constexpr std::string_view record_name = "Provider";
//         static constexpr auto fields = Fields{
//             required("name", &Provider::name),
//             optional("alias", &Provider::alias),
//             defaulted("enabled", &Provider::enabled),
//         };
//     };
//
// The fields are written in this order. read_json, write_json, read_toml and write_toml work on
// texts, from_value and to_value on JSON values.
//
// A field can have these types: text, bool, a number of any size, a point in time, a json::value
// that stays as it is, another record, an enumeration with spellings (see below), a variant of
// tagged records (see below). It can also be an optional, a list, or a map from text to any of
// these. An optional<optional<T>> shows whether a field was missing or null.
#pragma once

#include <array>
#include <boost/pfr/tuple_size.hpp>
#include <charconv>
#include <concepts>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "core/clock.hpp"
#include "core/error.hpp"
#include "core/json.hpp"

namespace ravo::core {

enum class Presence {
    Required,  // an object must have the key, an array must be long enough
    Optional,  // an object may lack the key, an array must be long enough
    Defaulted  // an object may lack the key, an array may end before it
};

enum class Written { Always, WhenSet, Never };

struct NoValue {};

template <class Record, class Member, class Default = NoValue>
struct Field {
    std::string_view key;
    Member Record::*member;
    Presence presence;
    Default when_absent{};
    std::string_view other_key{};
    Written written = Written::Always;

    // Accepts an older name for the field, too. Only the first name is written.
    constexpr Field alias(std::string_view name) const {
        Field field = *this;
        field.other_key = name;
        return field;
    }
    // Leaves the field out of JSON when it has no value. Otherwise JSON gets a null. (TOML has no
    // null.)
    constexpr Field left_out_when_unset() const {
        Field field = *this;
        field.written = Written::WhenSet;
        return field;
    }
    constexpr Field only_read() const {
        Field field = *this;
        field.written = Written::Never;
        return field;
    }
};

template <class Record, class Member>
constexpr auto required(std::string_view key, Member Record::*member) {
    return Field<Record, Member>{key, member, Presence::Required};
}
template <class Record, class Member>
constexpr auto optional(std::string_view key, Member Record::*member) {
    return Field<Record, Member>{key, member, Presence::Optional};
}
// When the field is missing, the member keeps the value that a new record has.
template <class Record, class Member>
constexpr auto defaulted(std::string_view key, Member Record::*member) {
    return Field<Record, Member>{key, member, Presence::Defaulted};
}
// When the field is missing, the member becomes `when_absent`.
template <class Record, class Member, class Default>
constexpr auto defaulted(std::string_view key, Member Record::*member, Default when_absent) {
    return Field<Record, Member, Default>{key, member, Presence::Defaulted, when_absent};
}

// The fields of a record. It replaces std::tuple, which makes every file that includes the record
// compile much more slowly.
template <std::size_t I, class Field>
struct FieldPlace {
    Field field;
};
template <class Places, class... Field>
struct FieldPlaces;
template <std::size_t... I, class... Field>
struct FieldPlaces<std::index_sequence<I...>, Field...> : FieldPlace<I, Field>... {};

template <class... Field>
struct Fields : FieldPlaces<std::index_sequence_for<Field...>, Field...> {
    static constexpr std::size_t count = sizeof...(Field);
    constexpr explicit Fields(Field... field)
        : FieldPlaces<std::index_sequence_for<Field...>, Field...>{{field}...} {}
};

template <std::size_t I, class Field>
constexpr const Field& field_at(const FieldPlace<I, Field>& place) {
    return place.field;
}

// An enumeration has a function that lists its texts. When several texts stand for one value, all
// of them are read and the last one is written:
//     constexpr auto spellings(Mode) { return std::array{Spelling{"auto", Mode::Auto}, ...}; }
template <class Enum>
struct Spelling {
    std::string_view text;
    Enum value;
};

// For a record of several kinds, write a variant. Each alternative has a tag, such as `static
// constexpr Tag tag{"kind", "agent"};`: the member "kind" then says which alternative it is.
struct Tag {
    std::string_view key;
    std::string_view name;
};

template <class T>
concept Record = requires {
    T::record_name;
    T::fields;
};
template <class T>
concept SpelledEnum = std::is_enum_v<T> && requires(T value) {
    spellings(value);
};

template <SpelledEnum Enum>
constexpr std::string_view spelling(Enum value) {
    std::string_view text;
    for (const auto& entry : spellings(value))
        if (entry.value == value) text = entry.text;
    return text;
}

// The errors of failed reads. Users see these texts in pages and in the terminal.
namespace read_error {
std::string describe(const json::value& found);
Error wrong_type(const json::value& found, std::string_view expected);
Error out_of_range(const json::value& found, std::string_view expected);
Error missing_field(std::string_view key);
Error repeated_field(std::string_view key);
Error wrong_length(std::size_t length, std::string_view record, std::size_t fields);
Error too_long(std::size_t length);
Error unknown_variant(std::string_view text, const std::vector<std::string_view>& accepted);
}  // namespace read_error

// Returns the members in the order in which they are read. The order is always the same, so that
// the same wrong text always gives the same error.
std::vector<const json::key_value_pair*> members_by_key(const json::object& object);

template <class T>
struct Codec;

template <class T>
Result<T> from_value(const json::value& value) {
    return Codec<T>::read(value);
}
template <class T>
json::value to_value(const T& value) {
    return Codec<T>::write(value);
}

// Reads a whole file or the body of an answer. A repeated key makes the text invalid.
template <class T>
Result<T> read_json(std::string_view text) {
    const auto value = parse_json(text, RepeatedKeys::Refuse);
    if (!value) return value.error();
    return from_value<T>(*value);
}
template <class T>
std::string write_json(const T& value) {
    return write_compact(to_value(value));
}
template <class T>
std::string write_json_file(const T& value) {
    return write_pretty(to_value(value));
}

template <>
struct Codec<json::value> {
    static Result<json::value> read(const json::value& value) { return value; }
    static json::value write(const json::value& value) { return value; }
};

template <>
struct Codec<std::string> {
    static Result<std::string> read(const json::value& value) {
        if (!value.is_string()) return read_error::wrong_type(value, "a string");
        return std::string(value.get_string());
    }
    static json::value write(const std::string& text) { return json::value(text); }
};

template <>
struct Codec<bool> {
    static Result<bool> read(const json::value& value) {
        if (!value.is_bool()) return read_error::wrong_type(value, "a boolean");
        return value.get_bool();
    }
    static json::value write(bool truth) { return truth; }
};

template <std::integral Integer>
struct Codec<Integer> {
    static std::string_view width() {
        constexpr std::string_view kSigned[] = {"i8", "i16", "i32", "i64"};
        constexpr std::string_view kUnsigned[] = {"u8", "u16", "u32", "u64"};
        constexpr int place = sizeof(Integer) == 1   ? 0
                              : sizeof(Integer) == 2 ? 1
                              : sizeof(Integer) == 4 ? 2
                                                     : 3;
        return std::is_signed_v<Integer> ? kSigned[place] : kUnsigned[place];
    }
    static Result<Integer> read(const json::value& value) {
        if (const auto* number = value.if_int64(); number && std::in_range<Integer>(*number))
            return static_cast<Integer>(*number);
        if (const auto* number = value.if_uint64(); number && std::in_range<Integer>(*number))
            return static_cast<Integer>(*number);
        if (value.is_int64() || value.is_uint64()) return read_error::out_of_range(value, width());
        return read_error::wrong_type(value, width());
    }
    static json::value write(Integer number) { return number; }
};

template <std::floating_point Float>
struct Codec<Float> {
    static Result<Float> read(const json::value& value) {
        if (!value.is_number())
            return read_error::wrong_type(value, sizeof(Float) == 4 ? "f32" : "f64");
        return value.to_number<Float>();
    }
    static json::value write(Float number) {
        if constexpr (sizeof(Float) == sizeof(double)) {
            return number;
        } else {
            // Goes through the shortest text, so that 0.1f becomes 0.1 and not 0.10000000149011612.
            char text[32];
            const auto end = std::to_chars(text, text + sizeof text, number).ptr;
            double wide = 0;
            std::from_chars(text, end, wide);
            return wide;
        }
    }
};

template <>
struct Codec<UtcTime> {
    static Result<UtcTime> read(const json::value& value) {
        const auto text = as_text(&value);
        const auto time = text ? parse_time(*text) : std::nullopt;
        if (!time)
            return read_error::wrong_type(value, "an RFC 3339 formatted date and time string");
        return *time;
    }
    static json::value write(UtcTime time) { return json::value(format_time(time)); }
};

template <class T>
struct Codec<std::optional<T>> {
    static Result<std::optional<T>> read(const json::value& value) {
        if (value.is_null()) return std::optional<T>();
        auto inner = Codec<T>::read(value);
        if (!inner) return inner.error();
        return std::optional<T>(std::move(*inner));
    }
    static json::value write(const std::optional<T>& value) {
        return value ? Codec<T>::write(*value) : json::value(nullptr);
    }
};

template <class T>
struct Codec<std::optional<std::optional<T>>> {
    static Result<std::optional<std::optional<T>>> read(const json::value& value) {
        auto inner = Codec<std::optional<T>>::read(value);
        if (!inner) return inner.error();
        return std::optional<std::optional<T>>(std::move(*inner));
    }
    static json::value write(const std::optional<std::optional<T>>& value) {
        return value ? Codec<std::optional<T>>::write(*value) : json::value(nullptr);
    }
};

template <class T>
struct Codec<std::vector<T>> {
    static Result<std::vector<T>> read(const json::value& value) {
        if (!value.is_array()) return read_error::wrong_type(value, "a sequence");
        std::vector<T> list;
        list.reserve(value.get_array().size());
        for (const auto& element : value.get_array()) {
            auto item = Codec<T>::read(element);
            if (!item) return item.error();
            list.push_back(std::move(*item));
        }
        return list;
    }
    static json::value write(const std::vector<T>& list) {
        json::array array;
        array.reserve(list.size());
        for (const auto& item : list) array.push_back(Codec<T>::write(item));
        return array;
    }
};

template <class T>
struct Codec<std::map<std::string, T>> {
    static Result<std::map<std::string, T>> read(const json::value& value) {
        if (!value.is_object()) return read_error::wrong_type(value, "a map");
        std::map<std::string, T> map;
        for (const auto* member : members_by_key(value.get_object())) {
            auto item = Codec<T>::read(member->value());
            if (!item) return item.error();
            map.emplace(member->key(), std::move(*item));
        }
        return map;
    }
    static json::value write(const std::map<std::string, T>& map) {
        json::object object;
        for (const auto& [key, item] : map) object.emplace(key, Codec<T>::write(item));
        return object;
    }
};

template <SpelledEnum Enum>
struct Codec<Enum> {
    static Result<Enum> read(const json::value& value) {
        std::string_view text;
        const json::value* content = nullptr;
        if (const auto* object = value.if_object()) {
            // {"name": null} means the same as "name". TOML writes { name = {} }.
            if (object->size() != 1)
                return Error{"invalid value: map, expected map with a single key"};
            text = object->begin()->key();
            content = &object->begin()->value();
        } else if (const auto given = as_text(&value)) {
            text = *given;
        } else {
            return read_error::wrong_type(value, "string or map");
        }
        std::vector<std::string_view> accepted;
        for (const auto& entry : spellings(Enum{})) {
            accepted.push_back(entry.text);
            if (entry.text != text) continue;
            const auto* members = as_object(content);
            if (content && !content->is_null() && !(members && members->empty()))
                return read_error::wrong_type(*content, "unit variant");
            return entry.value;
        }
        return read_error::unknown_variant(text, accepted);
    }
    static json::value write(Enum value) { return json::value(spelling(value)); }
};

// Describes a field without using its type. record.cpp reads and writes all records through tables
// of these. So a record hardly takes longer to compile than its fields.
struct FieldEntry {
    std::string_view key;
    std::string_view other_key;
    Presence presence;
    Written written;
    std::optional<Error> (*read)(void* record, const json::value& value);
    void (*take_default)(void* record);
    json::value (*write)(const void* record);
};
using FieldTable = std::span<const FieldEntry>;

std::optional<Error> read_record(const json::value& value, std::string_view record_name,
                                 FieldTable fields, void* record);
std::optional<Error> read_members(const json::object& object, FieldTable fields, void* record);
void write_members(const void* record, FieldTable fields, json::object& object);

template <class Member>
std::optional<Error> assign(Member& member, const json::value& value) {
    auto read = from_value<Member>(value);
    if (!read) return read.error();
    member = std::move(*read);
    return std::nullopt;
}

template <class T, std::size_t I>
constexpr FieldEntry field_entry() {
    constexpr const auto& field = field_at<I>(T::fields);
    return {field.key,
            field.other_key,
            field.presence,
            field.written,
            [](void* record, const json::value& value) {
                return assign(static_cast<T*>(record)->*field_at<I>(T::fields).member, value);
            },
            [](void* record) {
                constexpr const auto& own = field_at<I>(T::fields);
                if constexpr (!std::is_same_v<std::remove_cvref_t<decltype(own.when_absent)>,
                                              NoValue>) {
                    auto& member = static_cast<T*>(record)->*own.member;
                    member = std::remove_reference_t<decltype(member)>(own.when_absent);
                }
            },
            [](const void* record) {
                return to_value(static_cast<const T*>(record)->*field_at<I>(T::fields).member);
            }};
}

// The compiler can only count the members of a record without base class and constructor.
template <class T, class... Member, class... Default>
constexpr bool lists_every_member(const Fields<Field<T, Member, Default>...>&) {
    if constexpr (std::is_aggregate_v<T>)
        return boost::pfr::tuple_size_v<T> == sizeof...(Member);
    else
        return true;
}
template <class T, class AnyFields>
constexpr bool lists_every_member(const AnyFields&) {  // here some fields belong to a base class
    return true;
}

template <class T>
FieldTable field_table() {
    constexpr std::size_t count = T::fields.count;
    static_assert(lists_every_member<T>(T::fields), "a member is missing in `fields`");
    static constexpr auto table = []<std::size_t... I>(std::index_sequence<I...>) {
        return std::array<FieldEntry, count>{field_entry<T, I>()...};
    }
    (std::make_index_sequence<count>());
    return table;
}

template <Record T>
struct Codec<T> {
    static Result<T> read(const json::value& value) {
        T record{};
        if (auto failure = read_record(value, T::record_name, field_table<T>(), &record))
            return std::move(*failure);
        return record;
    }
    static json::value write(const T& record) {
        json::object object;
        write_members(&record, field_table<T>(), object);
        return object;
    }
};

template <class First, class... Rest>
requires requires {
    First::tag;
}
struct Codec<std::variant<First, Rest...>> {
    using Value = std::variant<First, Rest...>;

    static Result<Value> read(const json::value& value) {
        const auto* object = value.if_object();
        if (!object) return read_error::wrong_type(value, "internally tagged enum");
        const auto* name = object->if_contains(First::tag.key);
        if (!name) return read_error::missing_field(First::tag.key);
        if (!name->is_string()) return read_error::wrong_type(*name, "variant identifier");
        std::optional<Result<Value>> result;
        const auto try_kind = [&]<class Kind>(std::type_identity<Kind>) {
            if (result || name->get_string() != Kind::tag.name) return;
            Kind kind{};
            if (auto failure = read_members(*object, field_table<Kind>(), &kind))
                result = std::move(*failure);
            else
                result = Value(std::move(kind));
        };
        try_kind(std::type_identity<First>());
        (try_kind(std::type_identity<Rest>()), ...);
        if (result) return std::move(*result);
        return read_error::unknown_variant(std::string_view(name->get_string()),
                                           {First::tag.name, Rest::tag.name...});
    }

    static json::value write(const Value& value) {
        json::object object;
        std::visit(
            [&]<class Kind>(const Kind& kind) {
                object.emplace(Kind::tag.key, Kind::tag.name);
                write_members(&kind, field_table<Kind>(), object);
            },
            value);
        return object;
    }
};

}  // namespace ravo::core
