// Gets an answer in Chat Completions from one upstream, for a client of any protocol.
#pragma once

#include <variant>

#include "gateway/request/proxy.hpp"
#include "gateway/upstream/chat_call.hpp"

namespace ravo::gateway {

// The upstream's answer, or why there is none. A model that was offered tools but calls none is
// asked again as often as its provider's settings say. Where that may happen, the answer is held
// back until the model calls a tool.
using ChatAnswer = std::variant<UpstreamAnswer, Failed, TryNext>;
net::Task<core::Result<ChatAnswer>> complete_chat(const ProxyRequest& request,
                                                  const Attempt& attempt, ChatQuestion question);

}  // namespace ravo::gateway
