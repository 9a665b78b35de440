// Runs many pieces of work for one task, a few of them at the same time.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "net/task.hpp"

namespace ravo::net {

// Runs `work(0)` to `work(count - 1)` in this order. The next one starts when one has ended. After
// `time_limit`, running ones are destroyed and the rest never starts. Each piece of work must store
// its own result.
Task<> side_by_side(std::size_t at_once, std::size_t count, std::function<Task<>(std::size_t)> work,
                    std::optional<std::chrono::nanoseconds> time_limit = {});

}  // namespace ravo::net
