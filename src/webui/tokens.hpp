// What a browser shows to prove that its user has logged in: a time, and a seal that only this
// installation can make.
//
// So nothing is kept about logins, and they outlive the program. The seal holds for the client key
// that opened the console and for the listen address: a login ends with either of them.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/clock.hpp"

namespace ravo::webui {

class Tokens {
public:
    static constexpr std::chrono::seconds kLifetime = std::chrono::hours(12);

    // The secret behind the seals is made once and kept in "webui-secret" in this directory. Where
    // that can't be, logins end with the program.
    explicit Tokens(const std::filesystem::path& config_dir,
                    const core::Clock& clock = core::Clock::system());

    std::string issue(std::string_view client_key, std::string_view host) const;
    bool verify(std::string_view token, std::string_view client_key, std::string_view host) const;

private:
    std::string sealing_key(std::string_view client_key, std::string_view host) const;

    const core::Clock& clock_;
    std::string secret_;
};

}  // namespace ravo::webui
