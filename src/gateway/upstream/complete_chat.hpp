// Gets an answer in Chat Completions from one upstream, for a client of any protocol.
#pragma once

#include <optional>

#include "gateway/upstream/chat_call.hpp"

namespace ravo::gateway {

// Returns how often a model is asked that was offered tools but calls none. This is once, unless
// the user wants more. `rule_extra` is the number of further tries in a request rule.
int tries_for_a_call(const settings::ProviderConfig& provider,
                     std::optional<std::uint32_t> rule_extra);

// As long as the model may be asked again for a tool call, the answer is held back until the model
// calls a tool.
net::Task<UpstreamAnswer> complete_chat(const ProxyRequest& request, const Attempt& attempt,
                                        ChatQuestion question);

}  // namespace ravo::gateway
