// The response for a streaming client of Responses.
//
// It opens as soon as an upstream takes the request, which can be long before the first word. When
// that upstream fails, the next one or a notice continues the same response.
#pragma once

#include <memory>
#include <string>

#include "gateway/protocol/error_body.hpp"
#include "gateway/protocol/responses_stream.hpp"
#include "gateway/request/keep_alive.hpp"

namespace ravo::gateway {

class StreamedResponse {
public:
    StreamedResponse(const std::string& model, const core::Clock& clock,
                     std::shared_ptr<EarlyWords> early_words);

    void open();
    bool is_open() const { return is_open_; }
    // Returns the rest of the response, converted from an event stream of Chat Completions. Call
    // this once.
    net::BodyPtr tell(net::BodyPtr chat, protocol::ChatToolMeta tools = {});
    // Returns the rest of the response from an event stream of Responses. If the response is not
    // open yet, the events are not changed.
    net::BodyPtr tell_natively(net::BodyPtr events);

    // Returns the events that end the response with this error.
    std::string fail(const policy::Failure& failure);

private:
    const std::shared_ptr<EarlyWords> early_words_;
    const std::shared_ptr<protocol::ResponsesStream> stream_;
    bool is_open_ = false;
};

}  // namespace ravo::gateway
