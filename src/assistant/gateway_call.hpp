// Asks the model, by way of the local gateway: for it, the assistant is a client like any other.
#pragma once

#include "assistant/progress.hpp"
#include "assistant/stop.hpp"
#include "core/json.hpp"

namespace ravo::assistant {

struct ModelEndpoint {
    std::string base_url;
    std::string client_key;
    std::string model;
};

struct ModelCall {
    ModelEndpoint endpoint;
    ProgressSink& progress;
    bool zh;
    StopSwitch stop;
    // A whole answer may take as long as it needs. But while the model thinks, the gateway sends a
    // few bytes every 15 seconds. When none come for so long, the gateway is gone.
    std::chrono::milliseconds longest_silence = std::chrono::minutes(2);
};

// The text of the answer. It is streamed; where that gives nothing, the same is asked for in one
// piece. Text that came before the user stopped it counts as an answer.
net::Task<core::Result<std::string>> stream_via_gateway(const ModelCall& call,
                                                        json::array messages);
net::Task<core::Result<std::string>> complete_via_gateway(const ModelCall& call,
                                                          json::array messages);

}  // namespace ravo::assistant
