#include "core/toml.hpp"

#include <fmt/format.h>

#include <sstream>

#include "core/text.hpp"

#define TOML_HEADER_ONLY 0
#include <toml++/toml.h>

namespace ravo::core {
namespace {

json::value to_json(const toml::node& node) {
    if (const auto* table = node.as_table()) {
        json::object object;
        for (const auto& [key, value] : *table) object.emplace(key.str(), to_json(value));
        return object;
    }
    if (const auto* list = node.as_array()) {
        json::array array;
        for (const auto& element : *list) array.push_back(to_json(element));
        return array;
    }
    if (const auto* text = node.as_string()) return json::value(text->get());
    if (const auto* integer = node.as_integer()) return integer->get();
    if (const auto* number = node.as_floating_point()) return number->get();
    if (const auto* truth = node.as_boolean()) return truth->get();
    std::ostringstream text;
    if (const auto* date_time = node.as_date_time())
        text << date_time->get();
    else if (const auto* date = node.as_date())
        text << date->get();
    else if (const auto* time = node.as_time())
        text << time->get();
    return json::value(text.str());
}

bool is_bare_key(std::string_view key) {
    return !key.empty() && key.find_first_not_of(
                               "abcdefghijklmnopqrstuvwxyz"
                               "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-") == std::string_view::npos;
}

// Writes the text like a JSON string. TOML must also escape the character DEL.
std::string one_line(std::string_view text) {
    return replace_all(quoted(text), "\x7f", "\\u007f");
}

// Keeps the lines of a text with several lines, so that people can edit it in the file.
std::string string_text(std::string_view text) {
    if (text.find('\n') == std::string_view::npos) return one_line(text);
    std::string out = "\"\"\"\n";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const auto byte = static_cast<unsigned char>(c);
        const bool could_end = c == '"' && (i + 1 == text.size() || text[i + 1] == '"');
        if (c == '\n')
            out += c;
        else if (c == '\\' || could_end)
            out += {'\\', c};
        else if (byte < 0x20 || byte == 0x7F)
            out += fmt::format("\\u{:04x}", byte);
        else
            out += c;
    }
    return out + "\"\"\"";
}

bool is_table_list(const json::value& value) {
    const auto* array = value.if_array();
    return array && !array->empty() &&
           std::all_of(array->begin(), array->end(), [](const auto& e) { return e.is_object(); });
}

std::string list_text(const json::array& array) {
    if (array.empty()) return "[]";
    if (array.size() == 1) return "[" + toml_value(array[0]) + "]";
    std::string out = "[\n";
    for (const auto& element : array) out += "    " + toml_value(element) + ",\n";
    return out + "]";
}

void write_table(const json::object& table, const std::string& path, std::string& out) {
    for (const auto& member : table) {
        const auto& value = member.value();
        if (value.is_null() || value.is_object() || is_table_list(value)) continue;
        out += toml_key(member.key()) + " = " + toml_value(value) + "\n";
    }
    const auto start_table = [&](const std::string& header) {
        if (!out.empty()) out += '\n';
        out += header + "\n";
    };
    for (const auto& member : table) {
        const std::string name = path + (path.empty() ? "" : ".") + toml_key(member.key());
        if (const auto* object = member.value().if_object()) {
            start_table("[" + name + "]");
            write_table(*object, name, out);
        } else if (is_table_list(member.value())) {
            for (const auto& element : member.value().get_array()) {
                start_table("[[" + name + "]]");
                write_table(element.get_object(), name, out);
            }
        }
    }
}

}  // namespace

Result<json::value> parse_toml(std::string_view text) {
    try {
        return to_json(toml::parse(text));
    } catch (const toml::parse_error& error) {
        const auto& at = error.source().begin;
        return Error{
            fmt::format("{} (line {}, column {})", error.description(), at.line, at.column)};
    }
}

std::string toml_key(std::string_view key) {
    return is_bare_key(key) ? std::string(key) : one_line(key);
}

std::string toml_value(const json::value& value) {
    if (const auto* text = value.if_string()) return string_text(*text);
    if (const auto* array = value.if_array()) return list_text(*array);
    if (const auto* object = value.if_object()) {
        std::string out;
        for (const auto& member : *object) {
            if (member.value().is_null()) continue;
            out += (out.empty() ? "{ " : ", ") + toml_key(member.key()) + " = " +
                   toml_value(member.value());
        }
        return out.empty() ? "{}" : out + " }";
    }
    if (value.is_double() && !std::isfinite(value.get_double()))
        return std::isnan(value.get_double()) ? "nan" : value.get_double() > 0 ? "inf" : "-inf";
    return write_compact(value);
}

std::string toml_table(const std::string& name, const json::object& table) {
    std::string out = "[" + name + "]\n";
    write_table(table, name, out);
    return out;
}

std::string write_toml_tree(const json::object& root) {
    std::string out;
    write_table(root, "", out);
    return out;
}

}  // namespace ravo::core
