#include "assistant/demo.hpp"

#include <fmt/format.h>

#include "assistant/demo_pages.hpp"
#include "assistant/places.hpp"
#include "core/files.hpp"
#include "core/text.hpp"
#include "platform/opener.hpp"

namespace ravo::assistant {
namespace {

namespace fs = std::filesystem;

// Returns a path that isn't taken yet, such as "snake-2.html". An existing file may be the user's.
fs::path free_name(const fs::path& path) {
    fs::path candidate = path;
    for (int i = 2; core::is_entry(candidate); ++i)
        candidate = path.parent_path() /
                    fmt::format("{}-{}{}", path.stem().string(), i, path.extension().string());
    return candidate;
}

}  // namespace

std::optional<Demo> detect_mini_demo(std::string_view ask) {
    const std::string lower = core::ascii_lower(ask);
    if (!core::contains_any(lower, {"h5", "html", "小游戏", "game", "打开", "写"}))
        return std::nullopt;
    if (core::contains_any(lower, {"贪吃蛇", "snake"})) return Demo{"snake.html", kSnakePage};
    if (core::contains_any(lower, {"方块", "tetris"})) return Demo{"tetris.html", kTetrisPage};
    return std::nullopt;
}

core::Result<WrittenDemo> write_and_open_demo(const fs::path& directory, const Demo& demo, bool zh,
                                              ProgressSink& progress,
                                              const core::Environment& environment) {
    if (auto made = core::make_directories(directory); !made) return made.error();
    const fs::path path = free_name(directory / demo.file_name);
    const std::string name = path.filename();
    MeStep step;
    step.command = fmt::format("# demo fallback → {}", name);
    step.note = say(zh, "模型写不全长代码块，我改用内置紧凑模板写好并打开。",
                    "The model could not finish a long fence; using a built-in compact template "
                    "and opening it.");
    progress.running(step.command, step.note);
    if (auto written = core::replace_file(path, demo.page); !written)
        return core::Error{fmt::format("写入 {} 失败：{}", name, written.error().chain())};

    const auto opened = platform::open_path(path, environment);
    step.exit_code = opened ? 0 : 1;
    step.output = fmt::format("wrote {} ({} bytes)\n", path.string(), demo.page.size()) +
                  (opened ? "opened " + path.string() : "open failed: " + opened.error().message);
    progress.ran(step);
    const std::string_view reply =
        opened ? say(zh, "好了，已写入 {} 并用默认应用打开。方向键控制，玩吧。",
                     "Done — wrote {} and opened it. Arrow keys to play.")
               : say(zh, "已经写好 {}，但自动打开失败了，你可以手动打开项目目录里的文件。",
                     "Wrote {}, but auto-open failed — open it from the project folder.");
    return WrittenDemo{core::replace_all(std::string(reply), "{}", name), std::move(step)};
}

}  // namespace ravo::assistant
