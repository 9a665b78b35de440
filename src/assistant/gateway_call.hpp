// Asks the model through the local gateway. For the gateway, the assistant is a client like any
// other.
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
    std::string mark;  // of commands that are to run now; see mark.hpp
    bool zh;
    StopSwitch stop;
    // A whole answer may take as long as it needs. But while the model thinks, the gateway sends a
    // few bytes every 15 seconds. When no bytes come for this long, the gateway is gone.
    std::chrono::milliseconds longest_silence = std::chrono::minutes(2);
};

// Returns the text of a streamed answer. When the user stops the call, returns the text that has
// arrived.
net::Task<core::Result<std::string>> stream_via_gateway(const ModelCall& call,
                                                        json::array messages);

}  // namespace ravo::assistant
