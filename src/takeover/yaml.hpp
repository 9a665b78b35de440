// YAML files of other programs, as a tree of JSON values.
//
// What a word without quotes means differs between readers: `yes`, `1.10` and `2026-01-05` may be a
// truth, a number, a day or a text. So the tree keeps such words as they stand, marked by a first
// byte that no text has, and the writer puts them back. Texts that could be mistaken for anything
// else get quotes. Comments and layout are not kept.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"

namespace ravo::takeover {

// One document. Valid YAML that such a tree can't hold fails as `std::errc::not_supported`.
core::Result<json::value> parse_foreign_yaml(std::string_view text);

// A list or a mapping, with the keys of every mapping in byte order.
core::Result<std::string> write_foreign_yaml(const json::value& value);

// What a scalar says, with or without quotes; nothing for anything else.
std::optional<std::string_view> yaml_text(const json::value* value);

}  // namespace ravo::takeover
