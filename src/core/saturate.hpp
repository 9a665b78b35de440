// Adds to counters that stay at their highest value instead of starting again at 0.
#pragma once

#include <concepts>
#include <limits>

namespace ravo::core {

template <std::unsigned_integral Count>
constexpr void add_saturating(Count& total, std::type_identity_t<Count> added) {
    const Count room = std::numeric_limits<Count>::max() - total;
    total += added < room ? added : room;
}

}  // namespace ravo::core
