// Sends one question to an upstream, for probes and short talks.
#pragma once

#include <chrono>
#include <string>

#include "core/clock.hpp"
#include "core/error.hpp"
#include "core/json.hpp"
#include "net/task.hpp"
#include "settings/provider.hpp"

namespace ravo::free_models {

struct Reply {
    int status = 0;
    std::string text;        // empty when the answer broke off; `status` is still valid
    core::SteadyTime asked;  // when the question was sent, in the form that was answered

    bool ok() const { return status >= 200 && status <= 299; }
};

// Asks the provider's model in this protocol, which may be another one than the provider's own.
// `question` must contain everything except the model. If the upstream rejects a member of the
// question, it is rewritten and sent again, as the gateway does.
net::Task<core::Result<Reply>> ask(settings::ProviderConfig provider,
                                   settings::ProviderProtocol protocol, json::object question,
                                   std::chrono::milliseconds time_limit, const core::Clock& clock);

}  // namespace ravo::free_models
