#include "app/gateway_control.hpp"

#include <gmock/gmock.h>

#include "app/takeovers.hpp"
#include "core/testing.hpp"
#include "net/testing.hpp"

using namespace ravo;
using testing::HasSubstr;

TEST(GatewayControl, ATakeoverStartsAGatewayOnlyWhenItMay) {
    const core::TempDir home(core::memory_folder());
    net::ScriptedUpstream other;
    other.answers({{.status = 404}});
    core::AppConfig config;
    config.port = other.port();
    config.port_fallback_ports = {net::ClosedPort().port()};
    app::AppRuntime runtime(
        std::make_shared<core::ConfigStore>(core::AppPaths(home / "config"),
                                            core::FreeRoutes(core::Environment()), config),
        takeover::User{home.path(), {{"SHELL", "/bin/bash"}}});
    ASSERT_TRUE(app::install_clients_env(runtime, "claude"));

    const auto refused = app::ensure_gateway_for_takeover(runtime, false);
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().message, testing::StartsWith("gateway_not_running:"));

    ASSERT_TRUE(app::ensure_gateway_for_takeover(runtime, true));
    EXPECT_EQ(runtime.config_with_listen_port().port, config.port_fallback_ports[0]);
    EXPECT_THAT(core::read_text(home / ".bashrc"),
                HasSubstr(runtime.config_with_listen_port().listen_url() + "'"));
    EXPECT_TRUE(app::ensure_gateway_for_takeover(runtime, false));
}

TEST(GatewayControl, AgentsStayWithTheGatewayThatWasThereFirst) {
    const core::TempDir home(core::memory_folder());
    net::ScriptedUpstream first;
    first.answers({{.body = R"({"service":"RAVO"})"}});
    core::AppConfig config;
    config.port = first.port();
    config.port_fallback_ports = {net::ClosedPort().port()};
    app::AppRuntime runtime(
        std::make_shared<core::ConfigStore>(core::AppPaths(home / "config"),
                                            core::FreeRoutes(core::Environment()), config),
        takeover::User{home.path(), {{"SHELL", "/bin/bash"}}});
    ASSERT_TRUE(app::install_clients_env(runtime, "claude"));

    ASSERT_TRUE(runtime.gateway().start());
    ASSERT_NE(runtime.gateway().config()->port, first.port());
    ASSERT_TRUE(runtime.sync_client_endpoints_to_listen_port());
    EXPECT_THAT(core::read_text(home / ".bashrc"), HasSubstr("'" + first.url() + "'"));
}
