// Many pieces of work of one task, a few of them at a time.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "net/task.hpp"

namespace ravo::net {

// Runs `work(0)` to `work(count - 1)`, started in this order, the next one as soon as any has
// ended. When `time_limit` has passed, those that still run are dropped and the others are never
// started. To know which ended, let them write down their results.
Task<> side_by_side(std::size_t at_once, std::size_t count, std::function<Task<>(std::size_t)> work,
                    std::optional<std::chrono::nanoseconds> time_limit = {});

}  // namespace ravo::net
