// The time, as something that a test can set.
//
// Code that waits or notes a time takes a Clock; nothing else asks the system for the time.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "core/error.hpp"

namespace ravo::core {

using UtcTime = std::chrono::sys_time<std::chrono::nanoseconds>;
using SteadyTime = std::chrono::steady_clock::time_point;

class Clock {
public:
    virtual ~Clock() = default;
    virtual UtcTime utc() const = 0;
    virtual SteadyTime steady() const = 0;  // for measuring: never set back

    static const Clock& system();
};

enum class Offset { Z, PlusZero };

// RFC 3339 in UTC, the fraction with 0, 3, 6 or 9 digits, the fewest that keep the value.
// Some files write the offset as "+00:00" instead of "Z".
std::string format_time(UtcTime time, Offset offset = Offset::Z);
// Any offset is accepted and converted to UTC.
std::optional<UtcTime> parse_time(std::string_view text);
// The form of HTTP and mail headers: "Tue, 06 Jan 2026 08:49:37 GMT".
std::optional<UtcTime> parse_header_time(std::string_view text);
std::string format_header_time(UtcTime time);

std::int64_t unix_milliseconds(UtcTime time);
// For answers that tell when they were made: never negative.
std::int64_t unix_seconds(UtcTime time);

// "2026-01-31": the day on this machine's calendar, and the day in UTC.
std::string local_day(UtcTime time);
std::string utc_day(UtcTime time);

}  // namespace ravo::core
