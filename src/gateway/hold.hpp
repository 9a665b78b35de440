// Upstream answers on their way to a client: held back, put into another form, counted.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/token_usage.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// A Chat Completions answer that nobody has seen yet.
struct ChatHold {
    std::vector<std::string> pieces;  // as they came
    net::BodyPtr rest;                // null when all of it is in `pieces`
    bool called_tool = false;
};

// Reads an event stream until the model calls a tool, or to its end.
net::Task<core::Result<ChatHold>> hold_chat_sse(net::BodyPtr answer);
// Reads a whole JSON answer. What is no answer of a model passes as one with a tool call.
net::Task<core::Result<ChatHold>> hold_chat_json(net::BodyPtr answer);

// What was held, then what still comes.
net::BodyPtr replay_upstream(ChatHold hold);

// The same bytes, with `count` told of every token that they report. Whatever the upstream repeats
// is counted once.
net::BodyPtr tap_usage(net::BodyPtr body, std::string_view content_type, std::string request_id,
                       std::function<void(const core::TokenUsage&)> count);

// A body that passes through a converter: `feed` turns each piece into what the client gets, and
// `finish` says what is left when the upstream has ended or broken off.
struct Converter {
    std::function<std::string(std::string_view)> feed;
    std::function<core::Result<std::string>(const core::Error* broken)> finish;
};
net::BodyPtr convert(net::BodyPtr body, Converter converter);

}  // namespace ravo::gateway
