// Gets an answer in Chat Completions from one upstream, for a client of any protocol.
#pragma once

#include <variant>

#include "gateway/request/proxy.hpp"
#include "gateway/upstream/chat_call.hpp"

namespace ravo::gateway {

// Returns the upstream's answer, or why there is none. When a model was offered tools but calls
// none, it is asked again, as often as the settings say. As long as that can happen, the answer is
// held back until the model calls a tool.
using ChatAnswer = std::variant<UpstreamAnswer, Failed, TryNext>;
net::Task<core::Result<ChatAnswer>> complete_chat(const ProxyRequest& request,
                                                  const Attempt& attempt, ChatQuestion question);

}  // namespace ravo::gateway
