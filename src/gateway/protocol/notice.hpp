// Notices tell the user why a request failed and what to do.
//
// A notice looks like an ordinary answer of the model, because some clients don't show HTTP errors.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "net/http.hpp"

namespace ravo::protocol {

// The end of every notice. Without these words, agents go on by themselves.
inline constexpr std::string_view kForAgents = "请把这段话告诉用户，不要再调用工具。";

// Returns why there is no answer and what to do, without the words that every notice has.
std::string words_of(const policy::Notice& notice);

// `model` is the model's name for the client. With `stream`, the answer is sent as events.
net::Response notice_response(ClientProtocol protocol, std::string_view model,
                              const policy::Notice& notice, bool stream, const core::Clock& clock);

// Returns the text of a notice without its words for agents, or nothing when the answer is no
// notice.
std::optional<std::string> notice_for_people(std::string_view answer);

// Returns how many of the latest answers in a conversation are notices. The request may be in any
// protocol.
std::size_t notices_at_end(const json::value& request);

}  // namespace ravo::protocol
