/*
 * Makes rough token counts from texts and JSON. All counting of text ends in
 * `estimate_output_tokens`; the other functions choose what to pass to it and what to add. A chat
 * body is counted message by message, while `estimate_tokens` walks through a value of any shape.
 */
#include "gateway/protocol/token_estimate.hpp"

#include <algorithm>

namespace ravo::protocol {
namespace {

constexpr std::uint64_t kTokensAroundAMessage = 4;

std::uint64_t estimate_json(const json::value& value) {
    return estimate_output_tokens(core::write_compact(value));
}

std::uint64_t estimate_text_or_json(const json::value& value) {
    const auto text = core::as_text(&value);
    return text ? estimate_output_tokens(*text) : estimate_json(value);
}

std::uint64_t estimate_message(const json::value& message) {
    std::uint64_t tokens = kTokensAroundAMessage;
    const json::value* content = core::find(&message, "content");
    if (const auto* parts = core::as_array(content)) {
        for (const auto& part : *parts) {
            // A part can be an object with a `text`, a bare text, or something else, which is
            // counted by the length of its JSON.
            const auto text = core::as_text(core::find(&part, "text"));
            tokens += text ? estimate_output_tokens(*text) : estimate_text_or_json(part);
        }
    } else if (content) {
        tokens += estimate_text_or_json(*content);
    }
    for (const char* calls : {"tool_calls", "function_call"})
        if (const auto* value = core::find(&message, calls)) tokens += estimate_json(*value);
    return tokens;
}

}  // namespace

std::uint64_t estimate_output_tokens(std::string_view text) {
    // Counts in quarters of a token. A printable ASCII byte adds one; a control character or the
    // first byte of a longer character adds four. For "a é" this is 1 + 1 + 4 = 6 quarters,
    // rounded up to 2 tokens.
    std::uint64_t quarters = 0;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        const bool continues_a_character = (byte & 0xC0) == 0x80;
        if (continues_a_character) continue;
        quarters += byte >= 0x20 && byte < 0x7F ? 1 : 4;
    }
    return std::max<std::uint64_t>((quarters + 3) / 4, 1);
}

std::uint64_t estimate_chat_input_tokens(std::string_view body) {
    const auto parsed = core::parse_json(body);
    if (!parsed) return estimate_output_tokens(body);
    std::uint64_t tokens = 0;
    if (const auto* messages = core::as_array(core::find(&*parsed, "messages")))
        for (const auto& message : *messages) tokens += estimate_message(message);
    if (const auto* tools = core::find(&*parsed, "tools")) tokens += estimate_json(*tools);
    if (const auto text = core::as_text(core::find(&*parsed, "instructions")))
        tokens += estimate_output_tokens(*text);
    return std::max<std::uint64_t>(tokens, 1);
}

std::uint64_t estimate_tokens(const json::value& value) {
    constexpr std::uint64_t kPicture = 1000;
    // This one is for the value itself. A text or picture replaces it, and a list or object adds
    // its contents to it. Names of members are not counted, so {"a":"abcde"} gives 1 + 2 = 3.
    std::uint64_t tokens = 1;
    if (const auto text = core::as_text(&value)) {
        tokens = text->starts_with("data:") ? kPicture : estimate_output_tokens(*text);
    } else if (core::as_text(core::find(&value, "type")) == "base64") {
        tokens = kPicture;
    } else if (const auto* list = core::as_array(&value)) {
        for (const auto& element : *list) tokens += estimate_tokens(element);
    } else if (const auto* object = core::as_object(&value)) {
        for (const auto& member : *object) tokens += estimate_tokens(member.value());
    }
    return tokens;
}

}  // namespace ravo::protocol
