// Limits how often an event is logged when outsiders can cause it at will. Ten events a minute are
// logged, the others are only counted.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "core/clock.hpp"
#include "core/guarded.hpp"

namespace ravo::core {

class Sparingly {
public:
    // Returns nothing when this event must not be logged. Otherwise returns how many events were
    // left out before it.
    std::optional<std::uint64_t> tell(SteadyTime now) {
        return state_.write([&](State& state) -> std::optional<std::uint64_t> {
            if (now - state.since >= std::chrono::minutes(1)) state = {now, 0, state.left_out};
            if (state.told == kMost) {
                ++state.left_out;
                return std::nullopt;
            }
            ++state.told;
            return std::exchange(state.left_out, 0);
        });
    }

private:
    static constexpr int kMost = 10;

    struct State {
        SteadyTime since;
        int told = 0;
        std::uint64_t left_out = 0;
    };
    Guarded<State> state_;
};

}  // namespace ravo::core
