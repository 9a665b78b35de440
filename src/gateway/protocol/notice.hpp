// How a request ends that the gateway can't serve: with an ordinary answer of the assistant that
// tells the user what happened and what to do. Every client can show that, which is not true of
// HTTP errors.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/protocol/client_protocol.hpp"
#include "net/http.hpp"

namespace ravo::protocol {

// The last words of every notice: agents would otherwise go on by themselves.
inline constexpr std::string_view kForAgents = "请把这段话告诉用户，不要再调用工具。";

// `model` is the name that the client knows. With `stream` the same answer comes as events.
net::Response notice_response(ClientProtocol protocol, std::string_view model,
                              policy::NoticeKind kind, bool stream, const core::Clock& clock);

// What an answer tells people if it is such a notice, without its words to agents.
std::optional<std::string> notice_for_people(std::string_view answer);

// How many of the latest answers in a conversation are such notices, in a request of any protocol.
std::size_t notices_at_end(const json::value& request);

}  // namespace ravo::protocol
