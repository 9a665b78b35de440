// Reads and writes YAML files of other programs, as trees of JSON values.
//
// Programs differ in how they read words without quotes: `yes`, `1.10` and `2026-01-05` may be a
// truth value, a number, a date or a text. So the tree keeps such words unchanged, and marks them
// with a first byte that no text has. The writer writes them without quotes again. Texts that could
// be mistaken for something else get quotes. Comments and layout are lost.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"

namespace ravo::takeover {

// Reads one document. Valid YAML that the tree can't hold fails with `std::errc::not_supported`.
core::Result<json::value> parse_foreign_yaml(std::string_view text);

// Writes a list or a mapping. The keys of every mapping are sorted by their bytes.
core::Result<std::string> write_foreign_yaml(const json::value& value);

// Returns the text of a scalar, with or without quotes in the file. Unset for all other values.
std::optional<std::string_view> yaml_text(const json::value* value);

}  // namespace ravo::takeover
