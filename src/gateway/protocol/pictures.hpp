// Pictures and documents in the messages of a request.
//
// When a model can't get one, words replace it. Otherwise the model answers about a picture that it
// never saw.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"

namespace ravo::protocol {

inline constexpr std::string_view kHiddenPicture = "[image not shown to this model]";
inline constexpr std::string_view kHiddenDocument = "[document not shown to this model]";

// Parts of Chat Completions messages. Without an address or data, the words above.
json::object chat_text_part(std::string_view text);
json::object picture_part(std::optional<std::string_view> url);
json::object document_part(std::optional<std::string_view> data_url, std::string_view name);

// An address that contains the data itself, as in Chat Completions and Responses.
struct DataUrl {
    std::string_view media_type;
    std::string_view base64;
};
std::optional<DataUrl> read_data_url(std::string_view url);
std::string write_data_url(const DataUrl& data);

// Adds a part. Neighbouring texts are joined.
void add_part(json::array& parts, json::value part);
// The parts as `content` of a message: a plain text when there is nothing else.
json::value as_content(json::array parts);

// Which pictures an upstream gets.
enum class Pictures {
    All,
    UsualOnes,      // no addresses, and no kinds but PNG and JPEG
    AllButLargest,  // the largest is too large
    AllButLatest,   // the latest may be broken
    OnlyLatest,     // there are too many
    NoneOfTools,    // the upstream takes no message behind the results of tools
    NoneNow,        // in this request
    None            // the upstream takes no pictures
};

// Replaces the other pictures by words, in messages or items of any protocol. Null when
// nothing changes.
json::value hide_pictures(const json::value* messages, Pictures shown);

// Moves pictures from results of tools into a message behind the results, where Chat Completions
// take them. Replaces documents by words, because few vendors take them. Null when nothing changes.
json::value fit_for_chat(const json::value* messages);

// What to try after this error message, the likeliest first. Empty when it isn't about pictures.
std::vector<Pictures> pictures_after(Pictures refused, std::string_view refusal);

}  // namespace ravo::protocol
