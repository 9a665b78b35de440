// Small operations on texts that the whole program shares. Texts are UTF-8.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ravo::core {

// Without the Unicode white space at both ends.
std::string_view trim(std::string_view text);
std::string_view trim_end(std::string_view text, char unwanted);

// Only A to Z change; every other byte stays.
std::string ascii_lower(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);
// Whether one of the texts is this one.
bool lists_ignoring_case(const std::vector<std::string>& texts, std::string_view text);
// Letters of all scripts change, as far as one letter becomes one other.
std::string lower(std::string_view text);

bool contains(std::string_view text, std::string_view part);
bool contains_any(std::string_view text, std::initializer_list<std::string_view> parts);

std::vector<std::string_view> split(std::string_view text, char separator);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

// Characters are Unicode scalar values, not bytes.
std::size_t count_characters(std::string_view text);
std::string_view first_characters(std::string_view text, std::size_t count);
std::string_view last_characters(std::string_view text, std::size_t count);
// The first ones, and "…" when there are more.
std::string shorten(std::string_view text, std::size_t count);

bool is_utf8(std::string_view bytes);
// Each invalid sequence becomes U+FFFD.
std::string to_utf8(std::string_view bytes);

// What strangers wrote, harmless to a terminal: control characters but tabs become blanks.
std::string printable(std::string_view text);

// The display form of a key: enough to recognise it, never enough to use it.
std::string mask_secret(std::string_view secret);
// Pages send back what they were shown: such a key stands for the stored one.
bool is_masked(std::string_view secret);
// For what others wrote: some upstreams repeat the key that they refuse.
std::string mask_secret_in(std::string text, std::string_view secret);

}  // namespace ravo::core
