// What a browser shows to prove that somebody has logged in: a time, and a seal that only this
// installation can make.
//
// So nothing is kept about logins, and they outlive the program. A new client key or listen address
// ends them all.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "settings/config.hpp"

namespace ravo::webui {

class Tokens {
public:
    static constexpr std::chrono::seconds kLifetime = std::chrono::hours(12);

    // The secret behind the seals is made once and kept in "webui-secret" in this directory. Where
    // that can't be, logins end with the program.
    explicit Tokens(const std::filesystem::path& config_dir,
                    const core::Clock& clock = core::Clock::system());

    std::string issue(const settings::AppConfig& config) const;
    bool verify(std::string_view token, const settings::AppConfig& config) const;

private:
    std::string key(const settings::AppConfig& config) const;

    const core::Clock& clock_;
    std::string secret_;
};

}  // namespace ravo::webui
