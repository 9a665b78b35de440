#include "assistant/demo.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;

namespace {

struct Silent : ProgressSink {
    void emit_step(const LoopNotice&) override {}
};

TEST(Demo, OnlyARequestForAGameGetsOne) {
    const std::pair<const char*, std::string_view> cases[] = {
        {"帮我写个贪吃蛇", "snake.html"},
        {"tetris html please", "tetris.html"},
        {"Snake and Tetris, a GAME", "snake.html"},
        {"snake facts", ""},
        {"I like tetris", ""},
        {"写一首诗", ""}};
    for (const auto& [ask, name] : cases)
        EXPECT_EQ(detect_mini_demo(ask).value_or(Demo{}).file_name, name) << ask;
}

TEST(Demo, NeverReplacesAFile) {
    const core::TempDir folder;
    core::write_text(folder / "snake.html", "mine");
    Silent silent;
    const auto demo = detect_mini_demo("snake game").value();
    const core::Environment nothing_installed = {{"PATH", "/nowhere"}};
    const auto written =
        write_and_open_demo(folder.path(), demo, true, silent, nothing_installed).value();
    EXPECT_EQ(core::read_text(folder / "snake.html"), "mine");
    EXPECT_EQ(core::read_text(folder / "snake-2.html"), demo.page);
    EXPECT_EQ(written.step.exit_code, 1);
    EXPECT_EQ(written.reply,
              "已经写好 snake-2.html，但自动打开失败了，你可以手动打开项目目录里的文件。");
    EXPECT_EQ(
        write_and_open_demo(folder.path(), demo, false, silent, nothing_installed)->step.command,
        "# demo fallback → snake-3.html");
}

}  // namespace
