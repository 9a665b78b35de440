// A client's wait for the first word of its answer.
//
// The pages only show a wait that has lasted 15 seconds, or in which an attempt has failed. When a
// client leaves after a failed attempt, its request counts as failed, because it got no answer.
#pragma once

#include "gateway/request/request.hpp"

namespace ravo::gateway {

class Wait {
public:
    // The request must exist longer than this object.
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
    const settings::ProviderConfig* asked_ = nullptr;  // the latest one, in request_.route
    bool failed_ = false;
    bool told_ = false;
};

}  // namespace ravo::gateway
