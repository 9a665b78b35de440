// JSON as the whole program reads and writes it.
//
// The tree is boost::json::value; reading and writing are our own, because numbers must come back
// exactly as they were sent and the order of members matters to what we write. Bodies that the
// gateway builds or edits go out with sorted members; records in the order they declare.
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
    LastWins,  // what clients and upstreams send
    Refuse     // our own files: a repeated key is a damaged file
};

// One JSON value with nothing but white space around it, nested at most 128 deep. Programs that cut
// texts anywhere send half of a character that takes two escapes: it is read as U+FFFD.
Result<json::value> parse_json(std::string_view text,
                               RepeatedKeys repeated = RepeatedKeys::LastWins);
// The same for a long text that is used as a whole, such as a request: it is read and forgotten
// faster. A part that is kept keeps the memory of all.
Result<json::value> parse_long_json(std::string_view text);
// The value that `text` begins with, which is taken off it together with the white space around.
Result<json::value> take_json(std::string_view& text);

// Compact, the members of every object in byte order of their names.
std::string write_sorted(const json::value& value);
// The same with some members of `object` replaced, added or left out: for large bodies that are
// sent several times, a little different each time. About `size` bytes are expected.
using MemberNames = std::set<std::string, std::less<>>;
std::string write_sorted(const json::object& object, const json::object& changed,
                         const MemberNames& left_out = {}, std::size_t size = 0);
// Compact, members in the order in which they stand.
std::string write_compact(const json::value& value);
// Indented by two spaces, members in the order in which they stand, no line end after the last.
std::string write_pretty(const json::value& value);

// For files of other programs, where no number may change, however long it is and however it is
// written: this tree holds the text of each number, as a text that begins with a byte no JSON text
// can hold. The writer gives it back; it sorts members and indents by two spaces.
Result<json::value> parse_foreign_json(std::string_view text);
std::string write_foreign_json(const json::value& value);

// The shortest text that reads back to the same number; a whole one keeps its ".0".
std::string number_text(double number);

// `text` as a JSON string, quotes included.
std::string quoted(std::string_view text);
void append_quoted(std::string& out, std::string_view text);

// The value at the end of a path of member names; null when there is none.
const json::value* find(const json::value* from, std::string_view key);
json::value* find(json::value* from, std::string_view key);
template <class Value, class... Keys>
auto find(Value* from, std::string_view key, Keys... keys) {
    return find(find(from, key), keys...);
}

// What a value found that way holds, when it is there and of that kind.
std::optional<std::string_view> as_text(const json::value* value);
std::optional<std::uint64_t> as_count(const json::value* value);  // a whole number from 0 on
bool is_true(const json::value* value);
const json::array* as_array(const json::value* value);
const json::object* as_object(const json::value* value);

// boost::json::object::erase moves the last member into the gap; these keep the order.
void erase_member(json::object& object, std::string_view key);

}  // namespace ravo::core
