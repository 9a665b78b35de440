// Pictures and documents in the messages of a request.
//
// Where one can't be shown, words stand in its place: a model that isn't told answers about what it
// never saw.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::protocol {

inline constexpr std::string_view kHiddenPicture = "[image not shown to this model]";
inline constexpr std::string_view kHiddenDocument = "[document not shown to this model]";

// Parts of Chat Completions. Without an address or data, they are the words.
json::object picture_part(std::optional<std::string_view> url);
json::object document_part(std::optional<std::string_view> data_url, std::string_view name);

// An address that holds the data itself, as Chat Completions and Responses have it.
struct DataUrl {
    std::string_view media_type;
    std::string_view base64;
};
std::optional<DataUrl> read_data_url(std::string_view url);
std::string write_data_url(const DataUrl& data);

// Adds a part; texts that meet become one.
void add_part(json::array& parts, json::value part);
// Bare text where there is nothing else.
json::value as_content(json::array parts);

// Which pictures an upstream gets.
enum class Pictures {
    All,
    AllButLatest,  // that is too large or broken
    OnlyLatest,    // there are too many
    NoneOfTools,   // no message may follow a tool's result, where they would stand
    NoneNow,
    None  // the upstream takes none
};

// Puts words in place of the other ones, in the messages or items of any protocol. Null when
// nothing changes.
json::value hide_pictures(const json::value* messages, Pictures shown);

// Chat Completions have no pictures in the results of tools, and hardly any vendor takes documents:
// pictures go into a message behind the results, words stand for documents. Null when nothing
// changes.
json::value fit_for_chat(const json::value* messages);

// What to try when a refusal is about pictures. Of those in a conversation the latest is the
// likeliest to be at fault.
std::optional<Pictures> pictures_after(Pictures refused, std::string_view refusal);

}  // namespace ravo::protocol
