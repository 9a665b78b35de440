// Reads and writes TOML files. The records have the same descriptions as for JSON
// (core/record.hpp).
#pragma once

#include <string>
#include <string_view>

#include "core/record.hpp"

namespace ravo::core {

// Dates and times become texts in RFC 3339.
Result<json::value> parse_toml(std::string_view text);

// In every table, plain keys come before inner tables. Otherwise the order of `root` stays. Members
// that are null are left out.
std::string write_toml_tree(const json::object& root);

// These write parts of a TOML text: a key, a value behind "=", and a table with all inner tables.
// `name` is the header of the table without its brackets.
std::string toml_key(std::string_view key);
std::string toml_value(const json::value& value);
std::string toml_table(const std::string& name, const json::object& table);

template <class T>
Result<T> read_toml(std::string_view text) {
    const auto tree = parse_toml(text);
    if (!tree) return tree.error();
    return from_value<T>(*tree);
}
template <class T>
std::string write_toml(const T& record) {
    return write_toml_tree(to_value(record).as_object());
}

}  // namespace ravo::core
