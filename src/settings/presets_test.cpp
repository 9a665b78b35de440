#include "settings/presets.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::settings {
namespace {

class PresetsTest : public testing::Test {
protected:
    core::TempDir dir{core::memory_folder()};
    core::FakeClock clock;
    ConfigStore store{AppPaths(dir.path()), FreeRoutes(core::Environment())};

    std::string names() const {
        const auto presets = list_config_presets(dir.path());
        if (!presets) return presets.error().message;
        std::vector<std::string> names;
        for (const auto& preset : *presets) names.push_back(preset.name);
        return core::join(names, ",");
    }
    std::string save(std::string_view name) {
        const auto saved = save_config_preset(dir.path(), *store.config(), name, clock);
        return saved ? saved->id : saved.error().message;
    }
    std::string import(std::string_view text) {
        const auto imported = import_config_preset(dir.path(), *store.config(), text, clock);
        return imported ? imported->name : imported.error().message;
    }
    std::string apply(std::string_view id) {
        const auto applied = apply_config_preset(
            dir.path(), id, [&](const auto& change) { return store.edit_config(change); });
        return applied ? applied->name : applied.error().message;
    }
};

TEST_F(PresetsTest, KeepTheSettingsOfTheMoment) {
    (void)store.edit_config([](AppConfig& config) {
        config.providers = {new_provider("a", "", "", "", ""), new_provider("b", "", "", "", "")};
        config.providers[1].enabled = false;
        config.active_provider_id = config.providers[1].id;
        config.upstream_retry_budget_ms = 90'000;
    });
    const std::string id = save(" Night ");
    EXPECT_EQ(id, "custom-1767605400000");
    EXPECT_EQ(save("day"), "custom-1767605400001");
    EXPECT_EQ(names(), "稳定工作,省钱省流,极速响应,Night,day");

    EXPECT_EQ(apply("builtin-save"), "省钱省流");
    EXPECT_EQ(store.config()->upstream_retry_budget_ms, 480'000u);
    EXPECT_TRUE(store.config()->experimental_free_auto_rotate);
    EXPECT_EQ(apply(id), "Night");
    const auto config = store.config();
    EXPECT_EQ(config->upstream_retry_budget_ms, 90'000u);
    EXPECT_EQ(config->upstream_retry_single_ms, std::nullopt);
    EXPECT_FALSE(config->experimental_free_auto_rotate);

    (void)store.edit_config([](AppConfig& config) { config.providers.pop_back(); });
    EXPECT_EQ(apply(id), "预设指定的模型渠道不存在：" + *config->active_provider_id);
    EXPECT_EQ(save("NIGHT"), id);
    EXPECT_EQ(names(), "稳定工作,省钱省流,极速响应,Night,day");
    EXPECT_TRUE(delete_config_preset(dir.path(), id));
    EXPECT_EQ(delete_config_preset(dir.path(), id).error().message, "未找到配置预设：" + id);
    EXPECT_EQ(delete_config_preset(dir.path(), "builtin-save").error().message,
              "内置预设不可删除：builtin-save");
    EXPECT_EQ(apply(id), "未找到配置预设：" + id);
}

TEST_F(PresetsTest, NamesAreChecked) {
    std::string forty;
    for (int i = 0; i < 40; ++i) forty += "名";
    EXPECT_EQ(save("  "), "预设名称不能为空");
    EXPECT_EQ(save(forty + "名"), "预设名称过长（最多 40 字）");
    EXPECT_TRUE(save(forty).starts_with("custom-"));
    EXPECT_EQ(save("稳定工作"), "预设名与内置档冲突：稳定工作");
}

TEST_F(PresetsTest, TravelAsText) {
    const auto text = export_config_preset(dir.path(), "builtin-work");
    ASSERT_TRUE(text) << text.error().message;
    EXPECT_TRUE(core::contains(*text, "\n  \"builtin\": true,\n"));
    EXPECT_EQ(import(*text), "稳定工作");
    EXPECT_EQ(import(*text), "已存在同名预设：稳定工作");
    (void)store.edit_config([](AppConfig& config) {
        config.providers = {new_provider("a", "", "", "", "")};
        config.active_provider_id = config.providers[0].id;
    });
    const std::string provider = *store.config()->active_provider_id;
    const auto mine = export_config_preset(dir.path(), save("Mine"));
    EXPECT_TRUE(core::contains(mine.value(), provider));
    const auto imported_provider = [&](const char* name) {
        EXPECT_EQ(import(core::replace_all(*mine, "Mine", name)), name);
        const auto presets = list_config_presets(dir.path());
        return presets.value().back().settings.active_provider_id;
    };
    EXPECT_EQ(imported_provider("Again"), provider);
    (void)store.edit_config([](AppConfig& config) { config.providers.clear(); });
    EXPECT_EQ(imported_provider("A colleague's"), std::nullopt);
    const std::string secret = save("My SECRET");
    EXPECT_EQ(export_config_preset(dir.path(), secret).error().message,
              "导出内容疑似含敏感字段（secret），已拒绝导出");

    const std::string unreadable = "预设 JSON 格式错误或缺少必填字段（name / settings）";
    const struct {
        const char *from, *to;
        std::string answer;
    } cases[] = {
        {"480000", "0", "上游重试总预算 不在合理范围（1..=86400000 毫秒）"},
        {"60000", "86400001", "单次等待上限 不在合理范围（1..=86400000 毫秒）"},
        {"\"activeProviderId\": null", "\"activeProviderId\": \" \"", "模型渠道 ID 不能为空白"},
        {"\"failoverEnabled\"", "\"other\"", unreadable},
        {"{\n", "[{\n", unreadable},
        {"稳定工作", " new ", "new"},
    };
    for (const auto& c : cases) EXPECT_EQ(import(core::replace_all(*text, c.from, c.to)), c.answer);
}

TEST_F(PresetsTest, AFileWrittenByHandIsReadWithCareAndNeverLost) {
    const auto file = dir / "config-presets.json";
    core::write_text(file, " \n");
    EXPECT_EQ(names(), "稳定工作,省钱省流,极速响应");
    const std::string settings =
        R"("settings":{"failoverEnabled":true,"experimentalFreeIdleProbeEnabled":false,)"
        R"("experimentalFreeAutoRotate":false},"updatedAt":""})";
    core::write_text(file, R"([{"id":"builtin-save","name":"x","builtin":true,)" + settings +
                               R"(,{"id":"custom-1","name":"y","builtin":true,)" + settings +
                               R"(,{"id":"custom-1","name":"z","builtin":false,)" + settings + "]");
    EXPECT_EQ(names(), "稳定工作,省钱省流,极速响应,y");
    const core::LogCapture log;
    EXPECT_TRUE(delete_config_preset(dir.path(), "custom-1"));
    EXPECT_TRUE(log.has("unreadable file set aside path=" + file.string() + ".invalid-"));

    core::write_text(file, "[");
    EXPECT_EQ(names(), "配置预设文件格式错误 " + file.string());
    EXPECT_EQ(save("x"), "配置预设文件格式错误 " + file.string());
    EXPECT_EQ(core::read_text(file), "[");
    EXPECT_TRUE(log.has(
        "list config presets failed module=presets action=list_config_presets result=error"));
}

}  // namespace
}  // namespace ravo::settings
