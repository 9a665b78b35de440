#include "assistant/step_loop.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "core/text.hpp"

using namespace ravo;
using namespace ravo::assistant;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class StepLoop : public testing::Test, protected ProgressSink {
protected:
    // What the user wants, and the replies of the model, one after the other; the last one stays.
    LoopResult turn(std::string ask, std::vector<std::string> replies) {
        task.messages = {{"", "user", std::move(ask), {}, {}, 0}};
        asked.clear();
        told.clear();
        task.ask_model = [this, replies](const json::array& messages) -> core::Result<std::string> {
            asked.push_back(core::write_compact(messages.back()));
            const std::string& reply = replies[std::min(asked.size(), replies.size()) - 1];
            if (reply.empty()) return core::Error{"模型请求失败"};
            return reply;
        };
        return run_loop(task, *this);
    }
    static std::string bash(const std::string& command) { return "```bash\n" + command + "\n```"; }

    void emit_step(const LoopNotice& notice) override { told.push_back(notice.kind); }

    core::TempDir folder;
    bool stop = false;
    LoopTask task{.shell = {folder / "project", {{"PATH", "/usr/bin:/bin"}}},
                  .stop = [this] { return stop; }};
    std::vector<std::string> asked, told;
};

TEST_F(StepLoop, LooksAroundAndAnswers) {
    const auto result = turn("有什么文件？", {"我看看。\n" + bash("ls"), "什么都没有。"});
    EXPECT_EQ(result.reply, "什么都没有。");
    ASSERT_EQ(result.steps.size(), 1u);
    EXPECT_EQ(result.steps[0].note, "我看看。");
    EXPECT_THAT(asked.at(1), HasSubstr("请根据上面的命令结果继续"));
    EXPECT_THAT(told, ElementsAre("thinking", "running", "ran", "thinking"));
}

TEST_F(StepLoop, HoldsWhatWritesUntilSomebodyAgrees) {
    const std::string write = "mkdir -p app && cd app && echo hi > a.txt";
    auto result = turn("写", {bash(write)});
    EXPECT_EQ(result.reply, "这条会改文件，我先放在这里。");
    EXPECT_EQ(result.pending, (MePending{write, ""}));
    EXPECT_THAT(result.steps, IsEmpty());

    task.confirmed = MePending{"cd . && echo hi > a.txt", "note"};
    result = turn("写", {"好了"});
    ASSERT_EQ(result.steps.size(), 2u);
    EXPECT_EQ(result.steps[1].note, "写后核对");
    EXPECT_THAT(result.steps[1].output, HasSubstr("=== ./a.txt ===\n1 ./a.txt\nhi\n"));

    task.confirmed.reset();
    task.mode = MeAuthMode::Auto;
    EXPECT_EQ(turn("写", {bash(write), "好了"}).steps.size(), 2u);
    EXPECT_TRUE(turn("删", {bash("rm -r app")}).pending);
}

TEST_F(StepLoop, KeysAreShownToNobody) {
    core::write_text(folder / "config/config.toml", "port = 1\nkey = \"sk-0123456789\"\n");
    task.config_dir = task.shell.directory = folder / "config";
    task.shell.secrets = {"sk-0123456789"};
    const std::string look = "head -c 99 config.toml";
    auto result = turn("看看配置", {bash(look)});
    EXPECT_EQ(result.reply, "这条会读到存着密钥的文件，我先放在这里。");
    EXPECT_EQ(result.pending, (MePending{look, ""}));

    task.confirmed = MePending{"cat config.toml", ""};
    const std::string spoils = "echo 'key = \"sk-0****6789\"' > config.toml";
    result = turn("看看配置", {bash(spoils), "端口是 1。"});
    ASSERT_EQ(result.steps.size(), 1u);
    EXPECT_EQ(result.steps[0].output, "port = 1\nkey = \"sk-0****6789\"\n");
    EXPECT_THAT(asked.at(1), HasSubstr("请用 sed 只改需要改的那几行"));
    EXPECT_EQ(result.reply, "端口是 1。");
}

TEST_F(StepLoop, RepliesOfNoUseGetTwoMoreTries) {
    const std::string plan = "I'll create the file now.", zh_plan = "我先写个文件";
    EXPECT_THAT(turn("你好", {zh_plan}).reply,
                testing::StartsWith(zh_plan + "\n\n— 我没组织好这一步"));
    EXPECT_EQ(asked.size(), 3u);
    // A command shows that the model has understood.
    turn("你好", {plan, bash("ls"), plan, plan, "好了"});
    EXPECT_EQ(asked.size(), 5u);

    const std::string english = "This answer is written in English although nobody asked for that.";
    EXPECT_EQ(turn("你好", {english, english, "你好"}).reply, "你好");
    EXPECT_EQ(turn("你好", {english}).reply, english);
    EXPECT_EQ(asked.size(), 3u);
    EXPECT_EQ(turn("Hello", {english}).reply, english);
    EXPECT_EQ(asked.size(), 1u);

    // A claim counts once something has happened.
    EXPECT_EQ(turn("看看", {bash("ls"), "✅ 看过了"}).reply, "✅ 看过了");
    EXPECT_THAT(turn("看看", {"✅ 看过了"}).reply, testing::StartsWith("我没组织好这一步"));
    const std::string told = "贪吃蛇在 snake.html 里。";
    EXPECT_EQ(turn("写个贪吃蛇", {bash("ls"), told}).reply, told);
}

TEST_F(StepLoop, EndsWhenItsStepsAreUsedUp) {
    const auto result = turn("看看", {bash("ls")});
    EXPECT_EQ(result.steps.size(), 12u);
    EXPECT_THAT(result.reply, HasSubstr("步数用完了"));
}

TEST_F(StepLoop, WhatRanIsToldWhateverHappensNext) {
    auto result = turn("看看", {bash("ls"), ""});
    EXPECT_EQ(result.reply, "模型请求失败");
    EXPECT_EQ(result.steps.size(), 1u);

    task.stop = [this] { return !told.empty() && told.back() == "running"; };
    result = turn("看看", {bash("tail -f /dev/null")});
    EXPECT_EQ(result.steps.at(0).output, "已按停止请求中断命令。");
}

TEST_F(StepLoop, StoppingKeepsWhatThereIs) {
    task.stop = [this] { return !asked.empty(); };
    EXPECT_EQ(turn("你好", {"- 第一点，说了一半"}).reply, "- 第一点，说了一半\n\n— 好，我先停下。");
    task.stop = [] { return true; };
    task.confirmed = MePending{"touch a", ""};
    const auto result = turn("你好", {"好"});
    EXPECT_EQ(result.reply, "好，我先停下。");
    EXPECT_EQ(result.pending, task.confirmed) << "it has not been started";
}

}  // namespace
