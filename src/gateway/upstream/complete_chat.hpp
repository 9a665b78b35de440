// Gets an answer in Chat Completions from one upstream, for a client of any protocol.
#pragma once

#include <variant>

#include "gateway/request/proxy.hpp"
#include "gateway/upstream/chat_call.hpp"

namespace ravo::gateway {

// What the upstream answered, or why it comes to nothing. A model that was offered tools and only
// talks is asked again as often as its provider says; where that may happen, the answer is held
// until the model calls a tool.
using ChatAnswer = std::variant<UpstreamAnswer, Failed, TryNext>;
net::Task<core::Result<ChatAnswer>> complete_chat(const ProxyRequest& request,
                                                  const Attempt& attempt, ChatQuestion question);

}  // namespace ravo::gateway
