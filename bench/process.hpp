// What a measured server costs, seen from outside: all processes that listen on its port.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <vector>

namespace bench {

// Empty when they belong to another user.
std::vector<pid_t> processes_listening_on(std::uint16_t port);

double processor_seconds(const std::vector<pid_t>& processes);  // since they started
double resident_megabytes(const std::vector<pid_t>& processes);

}  // namespace bench
