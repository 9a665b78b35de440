#include "app/program_settings.hpp"

#include <gmock/gmock.h>

#include "app/maintenance.hpp"
#include "core/testing.hpp"
#include "gateway/policy/model_registry.hpp"
#include "gateway/policy/stores.hpp"

using namespace ravo;
using testing::ElementsAre;
namespace fs = std::filesystem;

namespace {

// A console that can't listen on one port.
struct Listener : app::ConsoleListener {
    core::Result<std::string> start(std::uint16_t port) override {
        if (port == 9) return core::Error{"taken"};
        calls.push_back(port);
        return std::string("address");
    }
    void stop() override { calls.push_back(0); }
    std::vector<int> calls;
};

struct ProgramSettings : testing::Test {
    ProgramSettings() { runtime.console = &console; }
    std::string set(bool enabled, std::uint16_t port) {
        const auto set = app::set_webui_settings(runtime, {enabled, port});
        return set ? core::write_json(*set) : set.error().message;
    }

    const core::TempDir home{core::memory_folder()};
    const fs::path cache = home / "config/store/cache";
    Listener console;
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                settings::FreeRoutes(core::Environment())),
        takeover::User{home.path(), {}}};
};

}  // namespace

TEST_F(ProgramSettings, TheConsoleObeysAtOnce) {
    EXPECT_EQ(set(true, 0), "WebUI 端口不能为 0");
    EXPECT_EQ(set(false, 8787), "WebUI 端口 8787 与网关端口冲突，请更换");
    EXPECT_EQ(set(true, 9), "WebUI 启动失败：taken");
    EXPECT_FALSE(runtime.config_store->config()->webui_enabled);
    EXPECT_EQ(set(true, 8000),
              R"({"enabled":true,"port":8000,"lan_addresses":["http://127.0.0.1:8000"]})");
    EXPECT_EQ(set(false, 8001), R"({"enabled":false,"port":8001,"lan_addresses":[]})");
    EXPECT_THAT(console.calls, ElementsAre(8000, 0));

    // When the settings can't be saved, the console goes back to the stored ones.
    console.calls.clear();
    fs::remove_all(home / "config");
    core::write_text(home / "config", "no folder");
    set(true, 8002);
    EXPECT_THAT(console.calls, ElementsAre(8002, 0));
}

TEST_F(ProgramSettings, ALoginItemComesAndGoesWithItsSwitch) {
    const fs::path file = home / ".config/autostart/com.ravo.app.desktop";
    ASSERT_TRUE(app::set_autostart(runtime, true));
    EXPECT_TRUE(fs::exists(file));
    EXPECT_TRUE(runtime.config_store->config()->autostart);
    ASSERT_TRUE(app::set_autostart(runtime, false));
    EXPECT_FALSE(fs::exists(file));
}

TEST_F(ProgramSettings, LogsAreKeptForThreeMonthsAtMost) {
    for (const auto& [given, stored] : {std::pair(365u, 90u), {7u, 7u}, {0u, 0u}}) {
        EXPECT_EQ(*app::set_maintenance_settings(runtime, {given}), stored);
        EXPECT_EQ(app::get_maintenance_settings(runtime).log_retention_days, stored);
    }
    EXPECT_TRUE(app::read_logs(runtime, 20)->empty());
    std::string lines;
    for (int i = 0; i < 600; ++i) lines += std::to_string(i) + "\n";
    core::write_text(home / "config/ravo.log.2026-01-05", lines);
    EXPECT_THAT(*app::read_logs(runtime, 2), ElementsAre("598", "599"));
    EXPECT_EQ(app::read_logs(runtime, 10000)->size(), 500u);
}

TEST_F(ProgramSettings, ClearingTheCacheForgetsWhatCanBeHadAgain) {
    EXPECT_EQ(core::write_json(*app::clear_cache(runtime)), R"({"items":0,"bytes":0})");
    EXPECT_FALSE(fs::exists(cache));

    const fs::path elsewhere = home / "elsewhere/file";
    core::write_text(elsewhere, "0123456789");
    core::write_text(cache / "file", std::string(100, 'x'));
    core::write_text(cache / "clone/a", "0123456789");
    core::write_text(cache / "clone/b/c", "0123456789");
    fs::create_directory_symlink(elsewhere.parent_path(), cache / "link");
    ASSERT_TRUE(runtime.stores->model_registry.edit([](auto& file) -> core::Result<void> {
        policy::apply_probe(file.entries, "p", "probed", {});
        policy::set_enabled(file.entries, "p", "other", false);
        return {};
    }));
    EXPECT_EQ(core::write_json(*app::clear_cache(runtime)), R"({"items":4,"bytes":120})");
    for (const auto& entry : fs::directory_iterator(cache))
        EXPECT_TRUE(entry.path().filename().string().starts_with('.')) << entry.path();
    EXPECT_TRUE(fs::exists(elsewhere));
    EXPECT_EQ(runtime.stores->model_registry.copy().entries.size(), 2u);
    EXPECT_EQ(app::clear_cache(runtime)->items, 0u);
}
