// Makes it slow to guess a key. After a few wrong logins, the same address must wait, each time
// longer. Others can still log in.
#pragma once

#include <map>
#include <string>

#include "core/clock.hpp"
#include "core/guarded.hpp"

namespace ravo::webui {

class WrongLogins {
public:
    static constexpr int kFree = 5;
    static constexpr std::size_t kMostAddresses = 1000;

    // Returns how long this address must still wait before its next login.
    std::chrono::seconds rest(const std::string& address, core::SteadyTime now) const;
    void note(const std::string& address, core::SteadyTime now);

private:
    struct Guesses {
        int count = 0;
        core::SteadyTime last;

        core::SteadyTime next() const;
    };
    core::Guarded<std::map<std::string, Guesses>> guesses_;
};

}  // namespace ravo::webui
