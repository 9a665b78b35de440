// Pictures and documents in the messages of a request.
//
// When a model can't get one, words replace it. Otherwise the model answers about a picture that it
// never saw.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"

namespace ravo::protocol {

inline constexpr std::string_view kHiddenPicture = "[image not shown to this model]";
inline constexpr std::string_view kHiddenDocument = "[document not shown to this model]";

// These return parts of Chat Completions messages. Without an address or data, they return the
// words above.
json::object chat_text_part(std::string_view text);
json::object picture_part(std::optional<std::string_view> url);
json::object document_part(std::optional<std::string_view> data_url, std::string_view name);

// An address that contains the data itself. Chat Completions and Responses use it.
struct DataUrl {
    std::string_view media_type;
    std::string_view base64;
};
std::optional<DataUrl> read_data_url(std::string_view url);
std::string write_data_url(const DataUrl& data);

// Adds a part. Neighbouring texts are joined.
void add_part(json::array& parts, json::value part);
// Returns the parts as the `content` of a message. This is a plain text if there is nothing else.
json::value as_content(json::array parts);

// Which pictures an upstream gets.
enum class Pictures {
    All,
    UsualOnes,      // only PNG and JPEG, and no addresses
    AllButLargest,  // the largest is too large
    AllButLatest,   // the latest may be broken
    OnlyLatest,     // there are too many
    NoneOfTools,    // the upstream accepts no message after the results of tools
    NoneNow,        // none in this request
    None            // the upstream takes no pictures
};

// Replaces the other pictures with words, in messages or items of any protocol. Returns null when
// nothing changes.
json::value hide_pictures(const json::value* messages, Pictures shown);

// Picks out refused pictures, so that later requests can leave them out at once. Contains a number
// for each picture, made from its data.
using PictureSet = std::set<std::size_t>;
// Returns the pictures that hide_pictures would replace.
PictureSet hidden_pictures(const json::value* messages, Pictures shown);
// Replaces these pictures with words. Returns null when nothing changes.
json::value hide_pictures(const json::value* messages, const PictureSet& refused);

// Moves pictures from the results of tools into a message after the results, where Chat Completions
// accept them. Replaces documents with words, because few vendors accept documents. Returns null
// when nothing changes.
json::value fit_for_chat(const json::value* messages);

// Returns what to try after this error message, the most likely choice first. Returns nothing when
// the message isn't about pictures.
std::vector<Pictures> pictures_after(Pictures refused, std::string_view refusal);

}  // namespace ravo::protocol
