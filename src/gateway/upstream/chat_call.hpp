// Asks an upstream for Chat Completions.
//
// An upstream without a Chat endpoint is asked for Messages, and its answer is converted.
#pragma once

#include <functional>

#include "gateway/upstream/rewriting_call.hpp"

namespace ravo::gateway {

struct ChatBody {
    std::string text;
    bool offers_tools = false;
};

struct ChatQuestion {
    const CallTexts& texts;
    std::string url;
    std::function<ChatBody(const protocol::Dialect&)> write;
    std::function<void()> accepted{};  // as in UpstreamCall
};

class ChatCall : public RewritingCall {
public:
    ChatCall(const ProxyRequest& request, const Attempt& attempt, ChatQuestion question);

    // Whether the request for the latest answer offered tools.
    bool offers_tools() const { return offers_tools_; }

private:
    std::string write(const protocol::Dialect& dialect) override;
    std::string write_messages(std::string chat, const protocol::Dialect& dialect);
    net::Task<UpstreamAnswer> send_once(net::SharedText body) override;
    net::Task<UpstreamAnswer> send_as_messages(net::SharedText body);
    std::optional<protocol::Dialect> other_endpoint(const policy::Failure& refused) override;

    const ChatQuestion question_;
    bool offers_tools_ = false;
};

}  // namespace ravo::gateway
