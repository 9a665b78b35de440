#include "gateway/upstream/answer_forms.hpp"

#include "gateway/protocol/chat_stream_collector.hpp"
#include "gateway/protocol/messages_forms.hpp"
#include "gateway/protocol/responses_forms.hpp"

namespace ravo::gateway {

const Forms kChatForms{protocol::collect_chat_stream, protocol::replay_chat_answer};
const Forms kMessagesForms{protocol::collect_messages_stream, protocol::replay_messages_answer};
const Forms kResponsesForms{protocol::collect_responses_stream, protocol::replay_responses_answer};

net::Task<core::Result<net::BodyPtr>> in_wanted_form(const ProxyRequest& request,
                                                     UpstreamAnswer& answer, const Forms& forms) {
    net::BodyPtr body = std::move(answer.response.body);
    if (answer.is_events && request.wants_stream) co_return body;
    // Half a document is useless to the client, so the whole document is read first. When it breaks
    // off, another upstream can still be asked.
    auto text = co_await net::read_all(*body);
    if (!text) co_return text.error();
    if (answer.is_events == request.wants_stream) co_return net::text_body(std::move(*text));
    auto other = answer.is_events ? forms.whole(*text) : forms.events(*text);
    if (!other) co_return other.error();
    co_return net::text_body(std::move(*other));
}

}  // namespace ravo::gateway
