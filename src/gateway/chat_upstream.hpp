// Asking an upstream that speaks Chat Completions, on behalf of a client of any protocol.
#pragma once

#include <string>
#include <variant>

#include "gateway/proxy.hpp"
#include "gateway/upstream_call.hpp"

namespace ravo::gateway {

struct ChatQuestion {
    const CallTexts& texts;
    std::string url;
    net::SharedText body;
    bool offers_tools = false;
};

// What the upstream answered, or why it comes to nothing. A model that was offered tools and only
// talks is asked again as often as its provider says; where that may happen, the answer is held
// until the model calls a tool.
using ChatAnswer = std::variant<UpstreamAnswer, Failed, TryNext>;
net::Task<core::Result<ChatAnswer>> ask_chat(const ProxyRequest& request, const Attempt& attempt,
                                             ChatQuestion question);

// How answers of one protocol change between a whole one and a stream of events.
struct Forms {
    core::Result<std::string> (*whole)(std::string_view events);
    core::Result<std::string> (*events)(std::string_view answer);
};
extern const Forms kChatForms;

// The answer's body in the form that the client asked for. Upstreams that ignore `stream` send the
// other one.
net::Task<core::Result<net::BodyPtr>> in_wanted_form(const ProxyRequest& request,
                                                     UpstreamAnswer& answer,
                                                     const Forms& forms = kChatForms);

}  // namespace ravo::gateway
