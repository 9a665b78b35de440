#include "gateway/request/wait.hpp"

#include "core/by_id.hpp"
#include "gateway/request/accounting.hpp"

namespace ravo::gateway {

Wait::~Wait() {
    if (failed_) count_given_up(request_, asked_);
    end();
}

void Wait::asks(const settings::ProviderConfig& provider) {
    asked_ = core::find_by_id(request_.route.providers, provider.id);
    if (told_) tell();
}

void Wait::sees_failure() {
    failed_ = true;
    tell();
}

void Wait::lasts_long() {
    if (!told_) tell();
}

void Wait::end() {
    failed_ = false;
    if (std::exchange(told_, false))
        request_.state.waits.write([this](auto& waits) { waits.erase(this); });
}

void Wait::tell() {
    told_ = true;
    const core::Clock& clock = request_.state.clock;
    policy::WaitingClientView view{request_.client.name, asked_ ? asked_->name : "",
                                   clock.utc() - (clock.steady() - since_), failed_,
                                   asked_ ? asked_->id : ""};
    request_.state.waits.write([&](auto& waits) { waits[this] = std::move(view); });
}

}  // namespace ravo::gateway
