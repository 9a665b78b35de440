// Gets an answer in Chat Completions from one upstream, for a client of any protocol.
#pragma once

#include <optional>

#include "gateway/request/pass.hpp"
#include "gateway/upstream/chat_call.hpp"

namespace ravo::gateway {

// When a model was offered tools but calls none, it is asked again, as often as the settings say.
// As long as that can happen, the answer is held back until the model calls a tool. Returns nothing
// when another upstream should be asked instead.
net::Task<std::optional<UpstreamAnswer>> complete_chat(const ProxyRequest& request,
                                                       const Attempt& attempt,
                                                       ChatQuestion question);

}  // namespace ravo::gateway
