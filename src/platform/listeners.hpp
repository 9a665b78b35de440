// Finds out which user and which process listens on a port of this machine.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>

namespace ravo::platform {

// Returns the user whose program listens at this address. `host` is an IP address or "localhost".
// Returns nothing when no program listens there, or when the system doesn't say. Never waits.
std::optional<uid_t> owner_of_listener(const std::string& host, std::uint16_t port);

// Returns whether the process `pid` listens at this address. Only works for processes of our own
// user.
bool is_served_by(std::uint32_t pid, const std::string& host, std::uint16_t port);

}  // namespace ravo::platform
