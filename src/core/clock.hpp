// A clock that tests can replace.
//
// Code that waits or notes a time takes a Clock, so that its tests can set the time.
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
    virtual SteadyTime steady() const = 0;  // for measuring durations: it never goes back

    static const Clock& system();
};

enum class Offset { Z, PlusZero };

// Writes RFC 3339 in UTC. The fraction has 0, 3, 6 or 9 digits: the fewest that keep the value.
// `offset` chooses between "Z" and "+00:00", which some files use.
std::string format_time(UtcTime time, Offset offset = Offset::Z);
// Reads RFC 3339 with any offset and converts it to UTC.
std::optional<UtcTime> parse_time(std::string_view text);
std::int64_t unix_milliseconds(UtcTime time);
// Returns the seconds since 1970, never less than 0. Answers to clients carry this time.
std::int64_t unix_seconds(UtcTime time);

// Returns a minute such as "2026-01-31 08:15" by this machine's time zone.
std::string local_minute(UtcTime time);
// Both return a day such as "2026-01-31": by this machine's time zone, or in UTC.
std::string local_day(UtcTime time);
std::string utc_day(UtcTime time);

}  // namespace ravo::core
