// TOML files, read and written through the same descriptions as JSON (core/record.hpp).
#pragma once

#include <string>
#include <string_view>

#include "core/record.hpp"

namespace ravo::core {

// Dates and times arrive as RFC 3339 texts.
Result<json::value> parse_toml(std::string_view text);

// Plain keys first at every level, then tables, each group in the order of `root`. Null members
// are left out.
std::string write_toml_tree(const json::object& root);

// The pieces of such a text: a key, a value as it stands behind "=", and a table with everything
// below it. `name` is the header without its brackets.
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
