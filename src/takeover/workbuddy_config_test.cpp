#include "takeover/workbuddy_config.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/testing.hpp"

namespace ravo::takeover::workbuddy {
namespace {

namespace fs = std::filesystem;

class Workbuddy : public testing::Test {
protected:
    Workbuddy() { situation.config.gateway_client_api_key = "key"; }

    std::string take_over() const { return message(by_id("workbuddy")->config.apply(situation)); }
    std::string give_back() const { return message(by_id("workbuddy")->config.clear(situation)); }
    static std::string message(const core::Result<void>& done) {
        return done ? "" : done.error().message;
    }

    core::TempDir dir;
    core::FakeClock clock;
    const fs::path list = dir / ".workbuddy/models.json";
    Situation situation{dir / "config", {}, {dir.path(), {}}, {}, clock};
};

TEST_F(Workbuddy, EntriesOfTheUserStayAsTheyAre) {
    const std::string mine =
        "{\n  \"models\": [\n    {\n      \"id\": \"mine\",\n      \"limit\": "
        "12345678901234567890123\n    },\n"
        "    7.10,\n    {\n      \"id\": \"fast\"\n    }\n  ],\n  \"version\": 2.0\n}\n";
    const std::string laid_out_otherwise = core::replace_all(mine, "\n", " ");
    core::write_text(list, laid_out_otherwise);
    fs::permissions(list, fs::perms(0644));
    offer(situation, {"fast"});
    EXPECT_EQ(take_over(), "");
    EXPECT_EQ(core::read_text(list), laid_out_otherwise) << "the user has this model";
    offer(situation, {"kotai", "fast"});
    EXPECT_EQ(take_over(), "");
    EXPECT_EQ(drift(situation)->detail, "缺少模型 fast");
    EXPECT_EQ(core::write_sorted(core::parsed(core::read_text(list)).at("models").at(3)),
              R"({"apiKey":"key","id":"kotai","name":"kotai","ravoOwner":"ravo-v1",)"
              R"("supportsImages":false,"supportsToolCall":true,)"
              R"("url":"http://127.0.0.1:8787/v1/chat/completions","vendor":"Custom"})");
    EXPECT_EQ(fs::status(list).permissions(), fs::perms(0600)) << "it holds a key";
    offer(situation, {"new"});
    EXPECT_EQ(take_over(), "");
    const std::string taken_over = core::read_text(list);
    EXPECT_EQ(give_back(), "");
    EXPECT_EQ(core::read_text(list), laid_out_otherwise);
    EXPECT_EQ(fs::status(list).permissions(), fs::perms(0644));

    EXPECT_EQ(take_over(), "");
    core::write_text(list, core::replace_all(taken_over, "7.10", "7.20"));
    EXPECT_EQ(give_back(), "");
    EXPECT_EQ(core::read_text(list), core::replace_all(mine, "7.10", "7.20")) << "edited since";
}

TEST_F(Workbuddy, ANewListHoldsOursAlone) {
    offer(situation, {"kotai", "fast"});
    EXPECT_EQ(drift(situation)->detail, "models.json 不存在");
    EXPECT_EQ(take_over(), "");
    EXPECT_EQ(fs::status(list).permissions(), fs::perms(0600));
    EXPECT_EQ(drift(situation)->detail, "");
    situation.config.gateway_client_api_key = "other";
    EXPECT_EQ(drift(situation)->detail, "kotai 的 API Key 已改动；fast 的 API Key 已改动");
    offer(situation, {"old"});
    EXPECT_EQ(take_over(), "");
    offer(situation, {"kotai"});
    EXPECT_EQ(drift(situation)->detail, "多余模型 old；缺少模型 kotai");
    EXPECT_EQ(give_back(), "");
    EXPECT_FALSE(fs::exists(list.parent_path())) << "nothing else was in it";
}

// WorkBuddy may accept lists that are not valid JSON, for example with comments. We must not change
// such a list.
TEST_F(Workbuddy, WhatCantBeReadIsRefused) {
    const std::string refused = list.string() + " 不是合法 JSON，已中止写入以免覆盖原文件";
    for (const auto& [text, message] : {std::pair<std::string, std::string>{"[{broken", refused},
                                        {"[{\"id\":\"mine\"},]", refused},
                                        {"// mine\n[]", refused},
                                        {"\xEF\xBB\xBF[]", refused},
                                        {"{\"models\":\"x\"}", "WorkBuddy models 不是数组"},
                                        {"{}", "WorkBuddy models.json 缺少 models 数组"},
                                        {"3", "WorkBuddy models.json 缺少 models 数组"},
                                        {"[\"\xD6\xD0\"]", "无法读取 " + list.string()}}) {
        core::write_text(list, text);
        EXPECT_EQ(take_over(), message);
        EXPECT_EQ(core::read_text(list), text);
    }
    core::write_text(list, "// mine\n[]");
    EXPECT_EQ(give_back(), "");
    core::write_text(list, R"([{"ravoOwner":"ravo-v1"},])");
    EXPECT_EQ(give_back(), refused);
}

TEST_F(Workbuddy, TheVariableNamesTheFolder) {
    situation.user.environment.set("WORKBUDDY_CONFIG_DIR", " " + (dir / "w").string() + " ");
    EXPECT_EQ(take_over(), "");
    EXPECT_TRUE(fs::exists(dir / "w/models.json"));
    situation.user.home.clear();
    EXPECT_EQ(take_over(), "无法解析 WorkBuddy models.json 路径");
}

}  // namespace
}  // namespace ravo::takeover::workbuddy
