#include "gateway/request/streamed_response.hpp"

#include "gateway/request/bodies.hpp"

namespace ravo::gateway {

StreamedResponse::StreamedResponse(const std::string& model, const core::Clock& clock,
                                   std::shared_ptr<EarlyWords> early_words)
    : early_words_(std::move(early_words)),
      stream_(std::make_shared<protocol::ResponsesStream>(model, clock)) {}

void StreamedResponse::open() {
    if (!std::exchange(is_open_, true)) early_words_->say(stream_->start());
}

net::BodyPtr StreamedResponse::tell(net::BodyPtr chat, protocol::ChatToolMeta tools) {
    open();
    stream_->offer(std::move(tools));
    return convert(std::move(chat), stream_);
}

net::BodyPtr StreamedResponse::tell_natively(net::BodyPtr events) {
    if (!is_open_) return events;
    stream_->expect_responses();
    return convert(std::move(events), stream_);
}

std::string StreamedResponse::fail(const policy::Failure& failure) {
    const std::string start = is_open_ ? "" : stream_->start();
    return start + stream_->fail(protocol::refusal_error(failure));
}

}  // namespace ravo::gateway
