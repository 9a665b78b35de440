// Counters stop at their highest value instead of starting again at 0.
#pragma once

#include <concepts>
#include <limits>
#include <type_traits>

namespace ravo::core {

template <std::unsigned_integral T>
constexpr T saturating_add(T a, std::type_identity_t<T> b) {
    constexpr T kMost = std::numeric_limits<T>::max();
    return b > kMost - a ? kMost : a + b;
}

}  // namespace ravo::core
