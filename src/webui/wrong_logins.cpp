#include "webui/wrong_logins.hpp"

#include <algorithm>

namespace ravo::webui {

using namespace std::chrono_literals;

namespace {

constexpr auto kForgottenAfter = 15min;

}  // namespace

core::SteadyTime WrongLogins::Guesses::next() const {
    constexpr int kMostDoublings = 6;
    return count < kFree ? last : last + 1s * (1 << std::min(count - kFree, kMostDoublings));
}

std::chrono::seconds WrongLogins::rest(const std::string& address, core::SteadyTime now) const {
    return guesses_.read([&](const auto& all) {
        const auto known = all.find(address);
        return known == all.end()
                   ? 0s
                   : std::max(0s,
                              std::chrono::ceil<std::chrono::seconds>(known->second.next() - now));
    });
}

void WrongLogins::note(const std::string& address, core::SteadyTime now) {
    guesses_.write([&](auto& all) {
        std::erase_if(all,
                      [&](const auto& one) { return now - one.second.last > kForgottenAfter; });
        if (all.size() == kMostAddresses && !all.contains(address))
            all.erase(
                std::ranges::min_element(all, {}, [](const auto& one) { return one.second.last; }));
        Guesses& here = all[address];
        ++here.count;
        here.last = now;
    });
}

}  // namespace ravo::webui
