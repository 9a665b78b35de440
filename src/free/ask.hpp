// One question to an upstream, for probes and short talks.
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
    std::string text;        // empty when it broke off; the status counts as an answer
    core::SteadyTime asked;  // when the question went out that this answers
    core::SteadyTime began;  // when the answer did

    bool ok() const { return status >= 200 && status <= 299; }
};

// Asks the provider's model in this protocol, which may differ from the provider's own. `question`
// is complete except for the model. When an upstream refuses a member and names another one, the
// question is rewritten and sent again, as the gateway does.
net::Task<core::Result<Reply>> ask(settings::ProviderConfig provider,
                                   settings::ProviderProtocol protocol, json::object question,
                                   std::chrono::milliseconds time_limit, const core::Clock& clock);

}  // namespace ravo::free_models
