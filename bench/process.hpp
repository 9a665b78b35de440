// Measures the processor time and the memory of a server: all processes that listen on its port.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <vector>

namespace bench {

// Returns nothing for processes of another user.
std::vector<pid_t> processes_listening_on(std::uint16_t port);

double processor_seconds(const std::vector<pid_t>& processes);  // since they started
double resident_megabytes(const std::vector<pid_t>& processes);

}  // namespace bench
