// Asks one upstream for an answer in Chat Completions, in the way that it takes.
//
// The request goes out as most upstreams want it. One that refuses it, and names a member that it
// would have otherwise, is asked once more for each; one without such an endpoint is asked for
// Messages, and its answer is converted. What worked is remembered until the settings change.
#pragma once

#include <functional>

#include "gateway/upstream/mending.hpp"

namespace ravo::gateway {

struct ChatBody {
    std::string text;
    bool offers_tools = false;
};

struct ChatQuestion {
    const CallTexts& texts;
    std::string url;
    std::function<ChatBody(const protocol::ChatWay&)> write;
    std::function<void()> accepted{};  // as in UpstreamCall
};

class ChatCall {
public:
    ChatCall(const ProxyRequest& request, const Attempt& attempt, ChatQuestion question);

    // May be called again for another answer. Fails when the key can't be sent.
    net::Task<core::Result<UpstreamAnswer>> ask();
    // Of the request that the latest answer belongs to.
    bool offers_tools() const { return offers_tools_; }

private:
    void write(const protocol::ChatWay& way);
    std::string write_messages(std::string chat);
    net::Task<core::Result<UpstreamAnswer>> ask_once();
    net::Task<core::Result<UpstreamAnswer>> ask_as_messages();

    const ProxyRequest& request_;
    const Attempt& attempt_;
    const ChatQuestion question_;
    protocol::ChatWay way_;
    net::SharedText body_;
    bool offers_tools_ = false;
    bool wants_usage_ = false;  // the client, of a stream that is converted
    Mending mending_;
};

}  // namespace ravo::gateway
