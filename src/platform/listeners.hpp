// Who serves a port of this machine.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>

namespace ravo::platform {

// The user whose program would accept a connection to this address; `host` is an IP address or
// "localhost". Empty when there is none, or when the system doesn't tell. Never waits.
std::optional<uid_t> owner_of_listener(const std::string& host, std::uint16_t port);

// Whether it would be this process, one of our own user.
bool is_served_by(std::uint32_t pid, const std::string& host, std::uint16_t port);

}  // namespace ravo::platform
