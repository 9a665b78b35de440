// The time until a client gets the first word of its answer.
//
// The pages hear of it only when there is something to tell: it has lasted a quarter of a minute,
// or an attempt has failed. A client that leaves after a failed attempt got no answer, and its
// request counts as failed.
#pragma once

#include "gateway/request/request.hpp"

namespace ravo::gateway {

class Wait {
public:
    // The request outlives its wait.
    explicit Wait(const ProxyRequest& request) : request_(request), since_(request.started) {}
    Wait(const Wait&) = delete;
    ~Wait();

    void asks(const settings::ProviderConfig& provider);
    void sees_failure();
    void lasts_long();
    void end();

private:
    void tell();

    const ProxyRequest& request_;
    const core::SteadyTime since_;
    const settings::ProviderConfig* asked_ = nullptr;  // the latest, as it stands in the route
    bool failed_ = false;
    bool told_ = false;
};

}  // namespace ravo::gateway
