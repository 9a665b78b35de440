#include "windowing/window_size.hpp"

#include "core/files.hpp"
#include "core/log.hpp"

namespace ravo::windowing {
namespace {

std::filesystem::path size_file(const std::filesystem::path& config_dir) {
    return config_dir / "window-state.json";
}

}  // namespace

std::optional<WindowSize> load_window_size(const std::filesystem::path& config_dir) {
    const auto text = core::read_file(size_file(config_dir));
    if (!text) return std::nullopt;
    const auto size = core::read_json<WindowSize>(*text);
    if (size) return *size;
    core::log::warning("窗口尺寸记录损坏，沿用默认尺寸", {{"error", size.error().message}});
    return std::nullopt;
}

void save_window_size(const std::filesystem::path& config_dir, const WindowSize& size) {
    (void)core::replace_file(size_file(config_dir), core::write_json(allowed_size(size)));
}

}  // namespace ravo::windowing
