#include "platform/opener.hpp"

#include <fmt/format.h>

#include "platform/spawn.hpp"

namespace ravo::platform {

using namespace std::chrono_literals;

#ifdef __APPLE__
std::string_view host_system() {
    return "macOS";
}
std::string_view system_opener() {
    return "open";
}
#else
std::string_view host_system() {
    return "Linux";
}
std::string_view system_opener() {
    return "xdg-open";
}
#endif

core::Result<void> open_path(const std::filesystem::path& path,
                             const core::Environment& environment) {
    std::error_code error;
    const auto canonical = std::filesystem::canonical(path, error);
    const std::string target = error ? path : canonical;
    // Some openers stay as long as the program that they have started.
    const auto status = start_detached({std::string(system_opener()), {target}, environment}, 3s);
    if (!status) return status.error();
    if (*status && **status != 0)
        return core::Error{
            fmt::format("open 失败：{}（status exit status: {}）", target, **status)};
    return {};
}

}  // namespace ravo::platform
