// The gateway's own error answers, in the form that OpenAI or Anthropic clients expect.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "net/http.hpp"

namespace ravo::protocol {

net::Response json_error(int status, std::string_view message);
net::Response messages_error(int status, std::string_view message);

// For Messages clients that store their conversation at the upstream and only send what is new.
// Their next request may go to another upstream, which doesn't know the conversation. After this
// error, clients send the whole conversation.
net::Response threads_unsupported_error();

// For Responses clients that continue a stored answer. Some clients know this error from the vendor
// and then send the whole conversation.
net::Response response_not_stored_error();
// For Responses clients that refer to an item which the gateway doesn't know.
net::Response item_not_stored_error(std::string_view id);
// For requests that ask for a stored answer, or want to change it.
inline constexpr std::string_view kNothingStored = "网关不保存回复";

// Returns the status that an error document names, as a number or with a vendor's name for it.
std::optional<int> status_of_error(const json::value& document);

// A failure of an upstream that the client must see as a failure.
struct Refusal {
    int status = 502;
    std::string text{};         // the upstream's error document, or why there is none
    std::string retry_after{};  // the upstream's `retry-after` header
    bool too_long = false;      // the conversation is too long; agents that learn this shorten it
};
// Returns an answer with this status, and with an error document in the form of the client's
// protocol.
net::Response refusal_response(ClientProtocol protocol, const Refusal& refusal);
// Returns the error event of Chat Completions or Messages, for a stream that has already begun.
std::string refusal_event(ClientProtocol protocol, const Refusal& refusal);
// Returns the error as Responses clients expect it.
json::object refusal_error(const Refusal& refusal);

}  // namespace ravo::protocol
