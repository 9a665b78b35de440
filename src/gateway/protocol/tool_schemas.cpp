#include "gateway/protocol/tool_schemas.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;

bool is_null_schema(const json::value& schema) {
    return as_text(find(&schema, "type")) == "null";
}

// Converts one schema. Schemas may refer to definitions in the whole schema.
class PlainSchema {
public:
    explicit PlainSchema(const json::value& whole) : whole_(whole) {}

    json::object convert(const json::value& schema, int depth = 0) {
        constexpr int kDeepest = 12;
        const bool is_deepest = depth >= kDeepest || left_-- <= 0;
        const json::value& meant = follow(schema);
        json::object plain{{"type", type_of(meant)}};
        if (!is_deepest)
            for (const char* choice : {"anyOf", "oneOf", "allOf"})
                if (const auto* list = as_array(find(&meant, choice));
                    list && !find(&meant, "type"))
                    plain = convert_choice(*list, depth);
        for (const auto* described : {&schema, &meant})
            if (const auto text = as_text(find(described, "description"))) {
                plain["description"] = *text;
                break;
            }
        if (plain["type"] == "string") add_texts(meant, plain);
        if (plain["type"] == "object" && !is_deepest) add_members(meant, plain, depth);
        if (plain["type"] == "array" && !plain.contains("items")) {
            const json::value* items = find(&meant, "items");
            plain["items"] = items && !is_deepest ? convert(*items, depth + 1)
                                                  : json::object{{"type", "string"}};
        }
        return plain;
    }

private:
    // Returns the definition to which a schema refers, or the schema itself.
    const json::value& follow(const json::value& schema) const {
        const auto address = as_text(find(&schema, "$ref")).value_or("");
        for (const char* place : {"$defs", "definitions"}) {
            const std::string start = "#/" + std::string(place) + "/";
            if (!address.starts_with(start)) continue;
            if (const auto* definition = find(&whole_, place, address.substr(start.size())))
                return *definition;
        }
        return schema;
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
    int left_ = 10'000;  // how many schemas may still be converted; a definition may contain itself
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
