// Error answers of the gateway itself, in the form that OpenAI or Anthropic clients read.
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

// For Messages clients that store their conversation at the upstream and send only what is new. The
// next request may go to another upstream. After this error, clients send the whole conversation.
net::Response threads_unsupported_error();

// The same for Responses clients that continue a stored answer. Some clients know this error from
// the vendor and send the whole conversation.
net::Response response_not_stored_error();
// For Responses clients that refer to an item which the gateway doesn't know.
net::Response item_not_stored_error(std::string_view id);
// For requests about a stored answer itself.
inline constexpr std::string_view kNothingStored = "网关不保存回复";

// The status that an error document names, by a number or as Messages does.
std::optional<int> status_of_error(const json::value& document);

// A failure of an upstream that the client has to know as one.
struct Refusal {
    int status = 502;
    std::string text{};         // the upstream's error document, or why there is none
    std::string retry_after{};  // its header
    bool too_long = false;      // the conversation; agents make theirs shorter when they are told
};
// With status and error document in the form of the client's protocol.
net::Response refusal_response(ClientProtocol protocol, const Refusal& refusal);
// The error event of Chat Completions or Messages, for a stream that has begun.
std::string refusal_event(ClientProtocol protocol, const Refusal& refusal);
// The same error as Responses has it.
json::object refusal_error(const Refusal& refusal);

}  // namespace ravo::protocol
