// The response that a streaming client of Responses reads, whoever answers in the end.
//
// It opens as soon as an upstream takes the request, which can be long before that says a word.
// When nothing comes of it, the next upstream or a notice goes on with the same response.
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
    // The rest of it, told from an event stream of Chat Completions. Once.
    net::BodyPtr tell(net::BodyPtr chat, protocol::ChatToolMeta tools = {});

    // Its end when no upstream answers and the client has to know why.
    std::string fail(const protocol::Refusal& refusal);

private:
    const std::shared_ptr<EarlyWords> early_words_;
    const std::shared_ptr<protocol::ResponsesStream> stream_;
    bool is_open_ = false;
};

}  // namespace ravo::gateway
