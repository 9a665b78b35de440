#include "core/clock.hpp"

#include <fmt/format.h>
#include <time.h>

#include <algorithm>
#include <cstdio>

#include "core/text.hpp"

namespace ravo::core {
namespace {

using namespace std::chrono;

class SystemClock : public Clock {
public:
    UtcTime utc() const override { return time_point_cast<nanoseconds>(system_clock::now()); }
    SteadyTime steady() const override { return steady_clock::now(); }
};

// Appends the number with zeros in front. Every request writes several points in time, so this
// avoids fmt, which is slower.
void append_number(std::string& text, std::int64_t number, std::size_t digits) {
    text.append(digits, '0');
    for (auto digit = text.rbegin(); digits > 0; --digits, ++digit, number /= 10)
        *digit = char('0' + number % 10);
}

std::string day_text(year_month_day day) {
    std::string text;
    append_number(text, int(day.year()), 4);
    append_number(text += '-', unsigned(day.month()), 2);
    append_number(text += '-', unsigned(day.day()), 2);
    return text;
}

// In `form`, "0" stands for any digit, "T" for what may separate day and time, and "+" for a sign.
bool has_form(std::string_view text, std::string_view form) {
    return std::ranges::equal(text, form, [](char c, char wanted) {
        const std::string_view any_of = wanted == '0'   ? "0123456789"
                                        : wanted == 'T' ? "Tt "
                                        : wanted == '+' ? "+-"
                                                        : std::string_view(&wanted, 1);
        return any_of.find(c) != any_of.npos;
    });
}

// A time can hold the years 1677 to 2262. Earlier times become the first second of that range,
// later ones the last.
UtcTime saturated(sys_seconds time) {
    constexpr auto kFirst = ceil<seconds>(UtcTime::min());
    constexpr auto kLast = floor<seconds>(UtcTime::max()) - seconds(1);  // room for a fraction
    return std::clamp(time, kFirst, kLast);
}

}  // namespace

const Clock& Clock::system() {
    static const SystemClock clock;
    return clock;
}

std::string format_time(UtcTime time, Offset offset) {
    const auto day = floor<days>(time);
    const hh_mm_ss clock(time - day);
    std::string text = day_text(day);
    append_number(text += 'T', clock.hours().count(), 2);
    append_number(text += ':', clock.minutes().count(), 2);
    append_number(text += ':', clock.seconds().count(), 2);
    const auto fraction = clock.subseconds().count();
    if (fraction % 1'000 != 0)
        append_number(text += '.', fraction, 9);
    else if (fraction % 1'000'000 != 0)
        append_number(text += '.', fraction / 1'000, 6);
    else if (fraction != 0)
        append_number(text += '.', fraction / 1'000'000, 3);
    return text += offset == Offset::Z ? "Z" : "+00:00";
}

std::optional<UtcTime> parse_time(std::string_view text) {
    constexpr std::string_view kForm = "0000-00-00T00:00:00";
    const std::string start(text.substr(0, kForm.size()));
    if (!has_form(start, kForm)) return std::nullopt;
    int y, m, d, hour, minute, second;
    std::sscanf(start.c_str(), "%d-%d-%d%*c%d:%d:%d", &y, &m, &d, &hour, &minute, &second);
    const year_month_day date{year(y), month(m), day(d)};

    text.remove_prefix(kForm.size());
    nanoseconds fraction{0};
    if (text.starts_with('.')) {
        const auto digits = text.substr(1, text.find_first_not_of("0123456789", 1) - 1);
        if (digits.empty()) return std::nullopt;
        nanoseconds unit = 1s;
        for (const char digit : digits) fraction += (digit - '0') * (unit /= 10);
        text.remove_prefix(1 + digits.size());
    }

    int east_hours = 0, east_minutes = 0;
    if (has_form(text, "+00:00"))
        std::sscanf(std::string(text).c_str(), "%*c%d:%d", &east_hours, &east_minutes);
    else if (text != "Z" && text != "z")
        return std::nullopt;
    if (!date.ok() || std::max(hour, east_hours) > 23 || std::max(minute, east_minutes) > 59 ||
        second > 60)
        return std::nullopt;
    const minutes offset = hours(east_hours) + minutes(east_minutes);
    return saturated(sys_days(date) + hours(hour) + minutes(minute) + seconds(second) -
                     (text[0] == '-' ? -offset : offset)) +
           fraction;
}

std::int64_t unix_milliseconds(UtcTime time) {
    return floor<milliseconds>(time).time_since_epoch().count();
}

std::int64_t unix_seconds(UtcTime time) {
    return std::max<std::int64_t>(unix_milliseconds(time), 0) / 1000;
}

std::string local_minute(UtcTime time) {
    const time_t seconds_since_epoch = floor<seconds>(time).time_since_epoch().count();
    tm local{};
    tzset();  // without this, localtime_r keeps the time zone in which the program started
    localtime_r(&seconds_since_epoch, &local);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}", local.tm_year + 1900, local.tm_mon + 1,
                       local.tm_mday, local.tm_hour, local.tm_min);
}

std::string local_day(UtcTime time) {
    const std::string minute = local_minute(time);
    return minute.substr(0, minute.find(' '));
}

std::string utc_day(UtcTime time) {
    return day_text(floor<days>(time));
}

}  // namespace ravo::core
