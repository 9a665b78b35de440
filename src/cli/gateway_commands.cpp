#include "cli/commands.hpp"

namespace ravo::cli {
namespace {

// The system would pick any free port for it, and no client could know which.
core::Result<void> check_port(std::optional<std::uint16_t> port) {
    if (port == 0) return core::Error{"端口不能为 0"};
    return {};
}

}  // namespace

core::Result<void> serve(const Serve& arguments, Program&) {
    if (auto port = check_port(arguments.port); !port) return port;
    return not_supported();
}

core::Result<void> team_setup(const TeamSetup& arguments, Program&) {
    if (auto port = check_port(arguments.port); !port) return port;
    return not_supported();
}

}  // namespace ravo::cli
