#include "app/gateway_watchdog.hpp"

#include <gtest/gtest.h>

#include "app/gateway_control.hpp"
#include "core/testing.hpp"
#include "gateway/gateway.hpp"
#include "net/job.hpp"
#include "net/testing.hpp"

using namespace ravo;
using namespace std::chrono_literals;

namespace {

struct GatewayWatchdog : testing::Test {
    GatewayWatchdog() {
        edit([](auto& config) {
            config.port = net::free_port();
            config.port_fallback_enabled = false;
        });
        EXPECT_TRUE(runtime.wait(app::ensure_gateway_running(runtime)));
    }
    void edit(const std::function<void(settings::AppConfig&)>& change) {
        ASSERT_TRUE(runtime.config_store->edit_config(change));
    }
    void look_once() {
        int pauses = 0;
        const net::Sleep sleep = [&pauses](auto) -> net::Task<void> {
            if (++pauses == 2) co_await net::sleep(1h);
        };
        runtime.wait([](app::AppRuntime& runtime, const net::Sleep& sleep,
                        const int& pauses) -> net::Task<bool> {
            const net::Job<> watching(app::watch_gateway(runtime, sleep));
            while (pauses < 2) co_await net::sleep(1ms);
            co_return true;
        }(runtime, sleep, pauses));
    }
    bool runs() { return runtime.gateway().is_running(); }

    const core::TempDir home{core::memory_folder()};
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                settings::FreeRoutes(core::Environment())),
        takeover::User{home.path(), {}}};
};

}  // namespace

TEST_F(GatewayWatchdog, BringsBackWhatTheUserWants) {
    runtime.gateway().stop();
    edit([](auto& config) { config.gateway_watchdog_enabled = false; });
    look_once();
    EXPECT_FALSE(runs()) << "no watchdog runs";

    edit([](auto& config) { config.gateway_watchdog_enabled = true; });
    look_once();
    EXPECT_TRUE(runs());

    runtime.wait(app::stop_own_gateways(runtime));
    look_once();
    EXPECT_FALSE(runs()) << "the user stopped it";
}
