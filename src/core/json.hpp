// Reads and writes JSON for the whole program.
//
// The values are boost::json::value. Reading and writing are our own code, because numbers must
// come back exactly as they were sent, and because the order of the members matters. Bodies that
// the gateway builds or edits have sorted members. Records keep the order of their description.
#pragma once

#include <boost/json/value.hpp>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo {
namespace json = boost::json;
}

namespace ravo::core {

enum class RepeatedKeys {
    LastWins,  // for what clients and upstreams send
    Refuse     // for our own files: a repeated key means that the file is damaged
};

// Reads one JSON value. Only white space may stand around it, and it may be nested 128 deep at
// most. Half of a surrogate pair is read as U+FFFD: programs send it when they cut a text in the
// middle.
Result<json::value> parse_json(std::string_view text,
                               RepeatedKeys repeated = RepeatedKeys::LastWins);
// Reads a long text, such as a request, faster than parse_json. All values share their memory: it
// stays in use as long as any part of the value is kept.
Result<json::value> parse_long_json(std::string_view text);
// Reads the value at the beginning of `text` and removes it from `text`.
Result<json::value> take_json(std::string_view& text);

// Writes compact JSON. The members of every object are sorted by the bytes of their names.
std::string write_sorted(const json::value& value);
// Writes compact JSON. The members keep their order.
std::string write_compact(const json::value& value);
// Writes `object` with the members of `changed` and without those in `left_out`. This avoids a copy
// of a large body that is sent several times with small changes. `size` is the expected length of
// the text.
using MemberNames = std::set<std::string, std::less<>>;
std::string write_compact(const json::object& object, const json::object& changed,
                          const MemberNames& left_out = {}, std::size_t size = 0);
// Writes JSON with two spaces for each level. The members keep their order. No line end at the end.
std::string write_pretty(const json::value& value);

// For files of other programs, whose numbers must not change, however long they are. The value
// holds each number as a text, marked by a first byte that no JSON text can contain.
// write_foreign_json writes these numbers as they were, sorts the members and indents by two
// spaces.
Result<json::value> parse_foreign_json(std::string_view text);
std::string write_foreign_json(const json::value& value);

// Returns the shortest text that reads back as the same number. Whole numbers end in ".0".
std::string number_text(double number);

// Both write `text` as a JSON string with its quotes.
std::string quoted(std::string_view text);
void append_quoted(std::string& out, std::string_view text);

// Returns the value behind a path of member names, or null when there is none.
const json::value* find(const json::value* from, std::string_view key);
json::value* find(json::value* from, std::string_view key);
template <class Value, class... Keys>
auto find(Value* from, std::string_view key, Keys... keys) {
    return find(find(from, key), keys...);
}

// These return the content of `value`, or nothing when it is missing or of another type.
std::optional<std::string_view> as_text(const json::value* value);
std::optional<std::uint64_t> as_count(const json::value* value);  // a whole number, not negative
bool is_true(const json::value* value);
const json::array* as_array(const json::value* value);
const json::object* as_object(const json::value* value);

// Removes a member and keeps the order of the others. boost::json::object::erase moves the last
// member into the gap.
void erase_member(json::object& object, std::string_view key);

}  // namespace ravo::core
