#include "gateway/protocol/tool_schemas.hpp"

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;

bool is_null_schema(const json::value& schema) {
    return as_text(find(&schema, "type")) == "null";
}

// Returns the text with its escaped characters, such as "%3C".
std::string unescaped(std::string_view text) {
    std::string plain;
    for (; !text.empty(); text.remove_prefix(1)) {
        unsigned char byte = 0;
        const char* const digits = text.data() + 1;
        const bool is_escaped = text.front() == '%' && text.size() > 2 &&
                                std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2;
        plain += is_escaped ? char(byte) : text.front();
        if (is_escaped) text.remove_prefix(2);
    }
    return plain;
}

// Converts one schema. A schema may refer to any other part of the whole schema, even to a part
// that contains it.
class PlainSchema {
public:
    explicit PlainSchema(const json::value& whole) : whole_(whole) {}

    json::object convert(const json::value& schema, int depth = 0) {
        const json::value& meant = follow(schema);
        const bool is_reference = &meant != &schema;
        if (is_reference && left_ >= 0) left_ -= core::write_sorted(meant).size();
        // A part that contains itself is written inside itself only once.
        const bool is_circle = std::ranges::count(referred_, &meant) > 1;
        constexpr int kDeepest = 12;
        const bool is_deepest = depth >= kDeepest || is_circle || left_ < 0;
        if (is_reference) referred_.push_back(&meant);
        json::object plain{{"type", type_of(meant)}};
        if (!is_deepest)
            for (const char* choice : {"anyOf", "oneOf", "allOf"})
                if (const auto* list = as_array(find(&meant, choice));
                    list && !find(&meant, "type"))
                    plain = convert_choice(*list, depth);
        for (const auto* described : {&schema, &meant})
            if (const auto text = as_text(find(described, "description")); text && left_ >= 0) {
                plain["description"] = *text;
                break;
            }
        if (plain["type"] == "string" && left_ >= 0) add_texts(meant, plain);
        if (plain["type"] == "object" && !is_deepest) add_members(meant, plain, depth);
        if (plain["type"] == "array" && !plain.contains("items")) {
            const json::value* items = find(&meant, "items");
            plain["items"] = items && !is_deepest ? convert(*items, depth + 1)
                                                  : json::object{{"type", "string"}};
        }
        if (is_reference) referred_.pop_back();
        return plain;
    }

private:
    // Returns the part to which a schema refers, or the schema itself.
    const json::value& follow(const json::value& schema) const {
        constexpr int kMostSteps = 10;  // references may lead back to each other
        const json::value* meant = &schema;
        for (int step = 0; step < kMostSteps; ++step) {
            const auto address = as_text(find(meant, "$ref")).value_or("");
            if (!address.starts_with('#')) break;
            boost::system::error_code error;
            const auto* part = whole_.find_pointer(unescaped(address.substr(1)), error);
            if (!part) break;
            meant = part;
        }
        return *meant;
    }

    static std::string type_of(const json::value& schema) {
        const json::value* type = find(&schema, "type");
        if (const auto name = as_text(type)) return std::string(*name);
        if (const auto* names = as_array(type))
            for (const auto& name : *names)
                if (const auto text = as_text(&name); text && text != "null")
                    return std::string(*text);
        return find(&schema, "properties") ? "object" : find(&schema, "items") ? "array" : "string";
    }

    // Returns the first schema of several. Texts to choose from are left out, because the others
    // may have more of them.
    json::object convert_choice(const json::array& list, int depth) {
        const auto first = std::ranges::find_if_not(list, is_null_schema);
        if (first == list.end()) return {{"type", "string"}};
        json::object plain = convert(*first, depth + 1);
        const auto others = std::find_if_not(std::next(first), list.end(), is_null_schema);
        if (others != list.end()) plain.erase("enum");
        return plain;
    }

    static void add_texts(const json::value& schema, json::object& plain) {
        const auto* texts = as_array(find(&schema, "enum"));
        const auto is_text = [](const json::value& value) { return value.is_string(); };
        if (texts && !texts->empty() && std::ranges::all_of(*texts, is_text))
            plain["enum"] = *texts;
        if (const auto text = as_text(find(&schema, "const"))) plain["enum"] = json::array{*text};
    }

    void add_members(const json::value& schema, json::object& plain, int depth) {
        const auto* members = core::as_object(find(&schema, "properties"));
        if (!members || members->empty()) return;
        json::object converted;
        for (const auto& [name, member] : *members) converted[name] = convert(member, depth + 1);
        json::array required;
        if (const auto* names = as_array(find(&schema, "required")))
            for (const auto& name : *names)
                if (name.is_string() && converted.contains(*as_text(&name)))
                    required.push_back(name);
        plain["properties"] = std::move(converted);
        if (!required.empty()) plain["required"] = std::move(required);
    }

    const json::value& whole_;
    std::vector<const json::value*> referred_{&whole_};  // the parts around the current one
    // How many bytes of parts may still be written in place of references. A short schema can refer
    // to its parts millions of times.
    std::ptrdiff_t left_ = 1'000'000;
};

}  // namespace

json::object plain_schema(const json::value& schema) {
    return PlainSchema(schema).convert(schema);
}

json::value with_plain_schemas(const json::array& tools) {
    json::array changed = tools;
    for (auto& tool : changed) {
        json::value* function = find(&tool, "function");
        // A strict schema must forbid other members, and a plain schema doesn't.
        for (json::value* holder : {&tool, function})
            if (holder && core::is_true(find(holder, "strict")))
                holder->get_object()["strict"] = false;
        for (json::value* holder : {&tool, function})
            for (const char* member : {"parameters", "input_schema"})
                if (json::value* schema = holder ? find(holder, member) : nullptr) {
                    json::object plain = plain_schema(*schema);
                    plain["type"] = "object";
                    // Gemini refuses an object without members. A tool without arguments needs no
                    // schema in Chat Completions.
                    if (holder == function && !plain.contains("properties"))
                        core::erase_member(function->get_object(), member);
                    else
                        *schema = std::move(plain);
                }
    }
    return changed;
}

}  // namespace ravo::protocol
