#include "takeover/workbuddy_config.hpp"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::takeover::workbuddy {
namespace {

namespace fs = std::filesystem;

class Workbuddy : public testing::Test {
protected:
    core::TempDir dir;
    core::FakeClock clock;
    const fs::path list = dir / "models.json";
    const std::vector<RavoModelSpec> models{{"kotai"}, {"fast", true}};

    std::string sync(const std::vector<RavoModelSpec>& specs) {
        const auto count = sync_models(list, specs, "http://g/v1/chat/completions", "key", clock);
        return count ? std::to_string(*count) : count.error().message;
    }
    std::string drift(const std::string& key = "key") const {
        return probe_drift(list, models, "http://g/v1/chat/completions", key)->detail;
    }
    std::vector<std::string> copies() const {
        std::vector<std::string> texts;
        for (const auto& entry : fs::directory_iterator(dir.path()))
            if (entry.path() != list) texts.push_back(core::read_text(entry.path()));
        return texts;
    }
};

TEST_F(Workbuddy, EntriesOfTheUserStayAsTheyAre) {
    const std::string mine =
        "{\n  \"models\": [\n    {\n      \"id\": \"mine\",\n      \"limit\": "
        "12345678901234567890123\n    },\n"
        "    7.10,\n    {\n      \"id\": \"fast\"\n    }\n  ],\n  \"version\": 2.0\n}\n";
    const std::string laid_out_otherwise = core::replace_all(mine, "\n", " ");
    core::write_text(list, mine);
    EXPECT_EQ(sync(models), "1");
    EXPECT_EQ(drift(), "缺少模型 fast");
    EXPECT_EQ(core::write_sorted(core::parsed(core::read_text(list)).at("models").at(3)),
              R"({"apiKey":"key","id":"kotai","name":"kotai","ravoOwner":"ravo-v1",)"
              R"("supportsImages":false,"supportsToolCall":true,)"
              R"("url":"http://g/v1/chat/completions","vendor":"Custom"})");
    EXPECT_EQ(sync({}), "0");
    EXPECT_EQ(core::read_text(list), mine);

    core::write_text(list, laid_out_otherwise);
    EXPECT_EQ(sync({{"fast"}}), "0") << "the user has this model";
    EXPECT_EQ(core::read_text(list), laid_out_otherwise);
    EXPECT_EQ(sync({{"old"}}), "1");
    EXPECT_EQ(sync(models), "1");
    const std::string taken_over = core::read_text(list);
    EXPECT_EQ(sync({}), "0");
    EXPECT_EQ(core::read_text(list), laid_out_otherwise);
    core::write_text(list, core::replace_all(taken_over, "7.10", "7.20"));
    EXPECT_EQ(sync({}), "0");
    EXPECT_EQ(core::read_text(list), core::replace_all(mine, "7.10", "7.20")) << "edited since";
}

TEST_F(Workbuddy, ANewListHoldsOursAlone) {
    EXPECT_EQ(drift(), "models.json 不存在");
    EXPECT_EQ(sync(models), "2");
    EXPECT_TRUE(copies().empty());
    struct stat info {};
    ASSERT_EQ(::stat(list.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
    EXPECT_EQ(drift(), "");
    EXPECT_EQ(drift("other"), "kotai 的 API Key 已改动；fast 的 API Key 已改动");
    EXPECT_EQ(sync({{"old"}}), "1");
    EXPECT_EQ(drift(), "多余模型 old；缺少模型 kotai；缺少模型 fast");
    EXPECT_EQ(sync({}), "0");
    EXPECT_FALSE(fs::exists(list.parent_path())) << "nothing else was in it";
}

// WorkBuddy may accept lists that are not valid JSON, for example with comments. We must not change
// such a list.
TEST_F(Workbuddy, WhatCantBeReadIsRefused) {
    const std::string refused = list.string() + " 不是合法 JSON，已中止写入以免覆盖原文件";
    for (const std::string text :
         {"[{broken", "[{\"id\":\"mine\"},]", "// mine\n[]", "\xEF\xBB\xBF[]"}) {
        core::write_text(list, text);
        EXPECT_EQ(sync(models), refused);
        EXPECT_EQ(sync({}), "0");
        EXPECT_EQ(core::read_text(list), text);
    }
    core::write_text(list, R"([{"ravoOwner":"ravo-v1"},])");
    EXPECT_EQ(sync({}), refused);
    EXPECT_TRUE(copies().empty());

    // Our models may change many times, but the user's own text still comes back.
    core::write_text(list, "[ ]");
    for (int i = 0; i < 8; ++i) EXPECT_EQ(sync({{"model " + std::to_string(i)}}), "1");
    EXPECT_EQ(copies().size(), 6u);
    EXPECT_EQ(sync({}), "0");
    EXPECT_EQ(core::read_text(list), "[ ]");
    EXPECT_TRUE(copies().empty());

    for (const auto& [text, message] :
         {std::pair{"{\"models\":\"x\"}", "WorkBuddy models 不是数组"},
          {"{}", "WorkBuddy models.json 缺少 models 数组"},
          {"3", "WorkBuddy models.json 缺少 models 数组"}}) {
        core::write_text(list, text);
        EXPECT_EQ(sync(models), message);
        EXPECT_EQ(core::read_text(list), text);
    }
    core::write_text(list, "[\"\xD6\xD0\"]");
    EXPECT_EQ(sync(models), "无法读取 " + list.string());
    fs::remove(list);
    fs::create_directory(list);
    EXPECT_EQ(sync(models), "无法读取 " + list.string());
}

TEST(WorkbuddyPlace, FollowsTheVariableWhenThereIsAHome) {
    User user{"/home/u", {}};
    EXPECT_EQ(default_models_file(user), "/home/u/.workbuddy/models.json");
    user.environment.set("WORKBUDDY_CONFIG_DIR", " /w ");
    EXPECT_EQ(default_models_file(user), "/w/models.json");
    user.home.clear();
    EXPECT_EQ(default_models_file(user), std::nullopt);
}

}  // namespace
}  // namespace ravo::takeover::workbuddy
