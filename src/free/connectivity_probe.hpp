// Tests whether a provider works, by asking it one short question.
//
// A probe never fails. It reports what went wrong and what the user can check.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "core/record.hpp"
#include "net/task.hpp"
#include "settings/free_routes.hpp"
#include "settings/provider.hpp"

namespace ravo::free_models {

struct ProbeReport {
    bool ok = false;  // the model has answered
    // The model's answer, or the upstream's error message. Empty when the model only sent thoughts.
    std::optional<std::string> reply;
    std::uint64_t latency_ms = 0;  // until the end of the answer
    double tokens_per_sec = 0;
    std::uint64_t completion_tokens = 0;
    bool estimated = false;  // the upstream has not counted the tokens
    std::optional<std::string> error;
    bool may_pass = false;  // the failure may soon be over; not for pages

    static constexpr std::string_view record_name = "ProbeReport";
    static constexpr auto fields = core::Fields{
        core::required("ok", &ProbeReport::ok),
        core::optional("reply", &ProbeReport::reply),
        core::required("latencyMs", &ProbeReport::latency_ms),
        core::required("tokensPerSec", &ProbeReport::tokens_per_sec),
        core::required("completionTokens", &ProbeReport::completion_tokens),
        core::required("estimated", &ProbeReport::estimated),
        core::optional("error", &ProbeReport::error),
        core::defaulted("mayPass", &ProbeReport::may_pass).only_read(),
    };
};

// Asks in the provider's own protocol. For the free provider, it asks the route of its model.
net::Task<ProbeReport> probe_llm_connectivity(settings::ProviderConfig provider,
                                              const settings::FreeRoutes& free_routes,
                                              const core::Clock& clock);

// Reads the body of a successful answer.
ProbeReport report_from_body(std::string_view body, settings::ProviderProtocol protocol,
                             std::uint64_t latency_ms);

struct ProviderTestOutcome {
    settings::ProviderStatus status = settings::ProviderStatus::Unknown;
    ProbeReport report;

    static constexpr std::string_view record_name = "ProviderTestOutcome";
    static constexpr auto fields = core::Fields{
        core::required("status", &ProviderTestOutcome::status),
        core::required("report", &ProviderTestOutcome::report),
    };
};

// Runs the user's test of a provider. The caller must store the result.
net::Task<ProviderTestOutcome> test_provider(settings::ProviderConfig provider,
                                             const settings::FreeRoutes& free_routes,
                                             const core::Clock& clock);

}  // namespace ravo::free_models
