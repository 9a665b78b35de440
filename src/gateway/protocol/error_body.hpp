// The gateway's own error answers, in the form that OpenAI or Anthropic clients expect.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/policy/meaning.hpp"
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

// The following functions tell the client of an upstream's failure. When the conversation is too
// long, the words are those with which agents shorten it.

// Returns an answer with the failure's status, and with an error document in the form of the
// client's protocol.
net::Response refusal_response(ClientProtocol protocol, const policy::Failure& failure);
// Returns the error event of Chat Completions or Messages, for a stream that has already begun.
std::string refusal_event(ClientProtocol protocol, const policy::Failure& failure);
// Returns the error as Responses clients expect it.
json::object refusal_error(const policy::Failure& failure);

}  // namespace ravo::protocol
