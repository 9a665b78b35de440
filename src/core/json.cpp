#include "core/json.hpp"

#include <algorithm>
#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/value_stack.hpp>
#include <charconv>
#include <cmath>
#include <cstring>

namespace ravo::core {
namespace {

constexpr std::size_t kMaxDepth = 128;
constexpr std::string_view kNumberMark = "\xFF";

enum class Fault { NumberOutOfRange = 1 };

class FaultCategory : public boost::system::error_category {
public:
    const char* name() const noexcept override { return "json"; }
    std::string message(int) const override { return "number out of range"; }
};

boost::system::error_code make_error_code(Fault fault) {
    static const FaultCategory category;
    return {static_cast<int>(fault), category};
}

// Builds the tree for basic_parser. Numbers are read again from their own text: the parser's
// conversion is one bit off for many decimals.
template <bool kNumbersAsWritten>
struct TreeBuilder {
    static constexpr std::size_t max_object_size = json::object::max_size();
    static constexpr std::size_t max_array_size = json::array::max_size();
    static constexpr std::size_t max_key_size = json::string::max_size();
    static constexpr std::size_t max_string_size = json::string::max_size();

    using error_code = boost::system::error_code;

    json::value_stack stack;
    std::size_t keys_read = 0;

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }
    bool on_object_begin(error_code&) { return true; }
    bool on_object_end(std::size_t count, error_code&) {
        keys_read += count;
        stack.push_object(count);
        return true;
    }
    bool on_array_begin(error_code&) { return true; }
    bool on_array_end(std::size_t count, error_code&) {
        stack.push_array(count);
        return true;
    }
    bool on_key_part(std::string_view text, std::size_t, error_code&) {
        stack.push_chars(text);
        return true;
    }
    bool on_key(std::string_view text, std::size_t, error_code&) {
        stack.push_key(text);
        return true;
    }
    bool on_string_part(std::string_view text, std::size_t, error_code&) {
        stack.push_chars(text);
        return true;
    }
    bool on_string(std::string_view text, std::size_t, error_code&) {
        stack.push_string(text);
        return true;
    }
    bool on_number_part(std::string_view, error_code&) { return true; }
    bool on_int64(std::int64_t number, std::string_view text, error_code&) {
        if (kNumbersAsWritten) return keep(text);
        if (number == 0 && text.front() == '-')
            stack.push_double(-0.0);
        else
            stack.push_int64(number);
        return true;
    }
    bool on_uint64(std::uint64_t number, std::string_view text, error_code&) {
        if (kNumbersAsWritten) return keep(text);
        stack.push_uint64(number);
        return true;
    }
    bool on_double(double roughly, std::string_view text, error_code& error) {
        if (kNumbersAsWritten) return keep(text);
        double number = 0;
        const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
        // Too large to hold, or so small that it is 0.
        if (read.ec == std::errc::result_out_of_range) number = roughly;
        if (std::isinf(number)) {
            error = make_error_code(Fault::NumberOutOfRange);
            return false;
        }
        stack.push_double(number);
        return true;
    }
    bool on_bool(bool truth, error_code&) {
        stack.push_bool(truth);
        return true;
    }
    bool on_null(error_code&) {
        stack.push_null();
        return true;
    }
    bool on_comment_part(std::string_view, error_code&) { return true; }
    bool on_comment(std::string_view, error_code&) { return true; }

    bool keep(std::string_view number) {
        stack.push_chars(kNumberMark);
        stack.push_string(number);
        return true;
    }
};

std::size_t count_members(const json::value& value) {
    std::size_t count = 0;
    if (const auto* object = value.if_object()) {
        count = object->size();
        for (const auto& member : *object) count += count_members(member.value());
    } else if (const auto* array = value.if_array()) {
        for (const auto& element : *array) count += count_members(element);
    }
    return count;
}

Error syntax_error(const boost::system::error_code& error, std::size_t at) {
    return Error{error.message() + " at byte " + std::to_string(at)};
}

// Takes one value off the front of `text`.
template <bool kNumbersAsWritten>
Result<json::value> read_value(std::string_view& text, std::size_t& keys_read) {
    json::parse_options options;
    options.max_depth = kMaxDepth;
    json::basic_parser<TreeBuilder<kNumbersAsWritten>> parser(options);
    parser.handler().stack.reset();

    boost::system::error_code error;
    const std::size_t used = parser.write_some(false, text.data(), text.size(), error);
    if (error) return syntax_error(error, used);
    text.remove_prefix(used);
    keys_read = parser.handler().keys_read;
    return parser.handler().stack.release();
}

// How many characters from the start on can stand in a JSON string as they are. Most of what the
// gateway writes is text, so it is looked at eight bytes at a time.
std::size_t clean_length(std::string_view text) {
    constexpr std::uint64_t kEach = 0x0101010101010101;
    const auto below = [](std::uint64_t eight, std::uint64_t limit) {
        return (eight - kEach * limit) & ~eight & kEach * 0x80;
    };
    std::size_t length = 0;
    for (std::uint64_t eight; text.size() - length >= sizeof eight; length += sizeof eight) {
        std::memcpy(&eight, text.data() + length, sizeof eight);
        if (below(eight, 0x20) | below(eight ^ kEach * '"', 1) | below(eight ^ kEach * '\\', 1))
            break;
    }
    while (length < text.size()) {
        const auto c = static_cast<unsigned char>(text[length]);
        if (c < 0x20 || c == '"' || c == '\\') break;
        ++length;
    }
    return length;
}

void write_string(std::string_view text, std::string& out) {
    static constexpr char kHex[] = "0123456789abcdef";
    out += '"';
    for (;;) {
        const std::size_t clean = clean_length(text);
        out.append(text, 0, clean);
        if (clean == text.size()) break;
        const auto c = static_cast<unsigned char>(text[clean]);
        text.remove_prefix(clean + 1);
        switch (c) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\r':
                out += "\\r";
                break;
            case '\t':
                out += "\\t";
                break;
            default:
                out += "\\u00";
                out += kHex[c >> 4];
                out += kHex[c & 15];
        }
    }
    out += '"';
}

template <class Integer>
void write_integer(Integer number, std::string& out) {
    char digits[24];
    const auto end = std::to_chars(digits, digits + sizeof digits, number);
    out.append(digits, end.ptr);
}

enum class Order { Sorted, AsTheyStand };

class Writer {
public:
    Writer(Order order, bool indented, bool marked_numbers = false)
        : order_(order), indented_(indented), marked_numbers_(marked_numbers) {}

    std::string out;

    void write(const json::value& value) {
        switch (value.kind()) {
            case json::kind::null:
                out += "null";
                break;
            case json::kind::bool_:
                out += value.get_bool() ? "true" : "false";
                break;
            case json::kind::int64:
                write_integer(value.get_int64(), out);
                break;
            case json::kind::uint64:
                write_integer(value.get_uint64(), out);
                break;
            case json::kind::double_:
                out += number_text(value.get_double());
                break;
            case json::kind::string: {
                const std::string_view text = value.get_string();
                if (marked_numbers_ && text.starts_with(kNumberMark))
                    out += text.substr(kNumberMark.size());
                else
                    write_string(text, out);
                break;
            }
            case json::kind::array:
                write_array(value.get_array());
                break;
            case json::kind::object:
                write_object(value.get_object());
                break;
        }
    }

private:
    void write_array(const json::array& array) {
        out += '[';
        open();
        bool first = true;
        for (const auto& element : array) {
            next(first);
            write(element);
        }
        close(first);
        out += ']';
    }

    void write_object(const json::object& object) {
        const auto by_key = [](const auto& a, const auto& b) { return a.key() < b.key(); };
        if (order_ == Order::AsTheyStand || std::is_sorted(object.begin(), object.end(), by_key)) {
            write_members(
                object, [](const auto& member) -> const auto& { return member; });
            return;
        }
        std::vector<const json::key_value_pair*> members;
        members.reserve(object.size());
        for (const auto& member : object) members.push_back(&member);
        write_sorted_members(members);
    }

public:
    void write_sorted_members(std::vector<const json::key_value_pair*>& members) {
        std::sort(members.begin(), members.end(),
                  [](const auto* a, const auto* b) { return a->key() < b->key(); });
        write_members(
            members, [](const auto* member) -> const auto& { return *member; });
    }

private:
    template <class Members, class Get>
    void write_members(const Members& members, Get get) {
        out += '{';
        open();
        bool first = true;
        for (const auto& entry : members) {
            const json::key_value_pair& member = get(entry);
            next(first);
            write_string(member.key(), out);
            out += indented_ ? ": " : ":";
            write(member.value());
        }
        close(first);
        out += '}';
    }

    void open() { ++depth_; }
    void next(bool& first) {
        if (!first) out += ',';
        first = false;
        new_line();
    }
    void close(bool empty) {
        --depth_;
        if (!empty) new_line();
    }
    void new_line() {
        if (!indented_) return;
        out += '\n';
        out.append(2 * depth_, ' ');
    }

    Order order_;
    bool indented_;
    bool marked_numbers_;
    std::size_t depth_ = 0;
};

std::string write(const json::value& value, Order order, bool indented,
                  bool marked_numbers = false) {
    Writer writer(order, indented, marked_numbers);
    writer.write(value);
    return std::move(writer.out);
}

template <bool kNumbersAsWritten>
Result<json::value> parse(std::string_view text, RepeatedKeys repeated) {
    std::size_t keys_read = 0;
    const std::size_t size = text.size();
    auto value = read_value<kNumbersAsWritten>(text, keys_read);
    if (value && !text.empty()) return syntax_error(json::error::extra_data, size - text.size());
    if (value && repeated == RepeatedKeys::Refuse && count_members(*value) != keys_read)
        return Error{"an object holds the same key twice"};
    return value;
}

}  // namespace

Result<json::value> parse_json(std::string_view text, RepeatedKeys repeated) {
    return parse<false>(text, repeated);
}

Result<json::value> take_json(std::string_view& text) {
    std::size_t keys_read = 0;
    return read_value<false>(text, keys_read);
}

Result<json::value> parse_foreign_json(std::string_view text) {
    return parse<true>(text, RepeatedKeys::LastWins);
}

std::string write_sorted(const json::value& value) {
    return write(value, Order::Sorted, false);
}
std::string write_sorted(const json::object& object, const json::object& changed) {
    std::vector<const json::key_value_pair*> members;
    members.reserve(object.size() + changed.size());
    for (const auto& member : object)
        if (!changed.contains(member.key())) members.push_back(&member);
    for (const auto& member : changed) members.push_back(&member);
    Writer writer(Order::Sorted, false);
    writer.write_sorted_members(members);
    return std::move(writer.out);
}
std::string write_compact(const json::value& value) {
    return write(value, Order::AsTheyStand, false);
}
std::string write_pretty(const json::value& value) {
    return write(value, Order::AsTheyStand, true);
}
std::string write_foreign_json(const json::value& value) {
    return write(value, Order::Sorted, true, true);
}

std::string number_text(double number) {
    if (!std::isfinite(number)) return "null";
    // "d.ddde±xx": the digits and the place of the point, from which the plain form follows.
    char buffer[40];
    const auto end =
        std::to_chars(buffer, buffer + sizeof buffer, number, std::chars_format::scientific);
    std::string_view text(buffer, end.ptr - buffer);
    const std::string_view sign = text.substr(0, text.front() == '-' ? 1 : 0);
    text.remove_prefix(sign.size());
    const auto e = text.find('e');
    std::string digits(1, text[0]);
    if (e > 2) digits += text.substr(2, e - 2);
    const int exponent = std::atoi(std::string(text.substr(e + 1)).c_str());

    const int length = static_cast<int>(digits.size());
    const int point = exponent + 1;  // digits in front of the decimal point
    std::string out(sign);
    if (point > 16 || point <= -5) {
        out += digits[0];
        if (length > 1) out += "." + digits.substr(1);
        return out + "e" + std::to_string(exponent);
    }
    if (point <= 0) return out + "0." + std::string(-point, '0') + digits;
    if (length <= point) return out + digits + std::string(point - length, '0') + ".0";
    return out + digits.substr(0, point) + "." + digits.substr(point);
}

std::string quoted(std::string_view text) {
    std::string out;
    write_string(text, out);
    return out;
}

void append_quoted(std::string& out, std::string_view text) {
    write_string(text, out);
}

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
