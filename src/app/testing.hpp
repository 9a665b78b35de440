// A user's program for tests. It has its own home folder, and a free port for its gateway.
#pragma once

#include <memory>
#include <string>

#include "app/runtime.hpp"
#include "core/testing.hpp"
#include "gateway/find_gateway.hpp"
#include "gateway/gateway.hpp"
#include "net/testing.hpp"

namespace ravo::app {

// Returns what the gateway of a configuration answers to programs that look for it.
inline net::Answer health_of(const std::filesystem::path& config_dir) {
    return {.body = R"({"service":"RAVO","id":")" + gateway::gateway_id(config_dir) + R"("})"};
}

class TestProgram {
public:
    explicit TestProgram(settings::AppConfig config = {},
                         const core::Environment& environment = {}) {
        config.port = net::free_port();
        config.port_fallback_enabled = false;
        store = std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                        settings::FreeRoutes(environment), config);
        runtime = std::make_unique<AppRuntime>(
            store, takeover::User{home.path(), {{"SHELL", "/bin/bash"}}});
    }

    settings::ConfigSnapshot config() const { return store->config(); }
    template <class T>
    T wait(net::Task<T> task) {
        return runtime->wait(std::move(task));
    }
    // Starts the gateway when it isn't running.
    std::uint16_t port() {
        runtime->gateway().start().value();
        return runtime->gateway().state.config()->port;
    }

    const core::TempDir home{core::memory_folder()};
    std::shared_ptr<settings::ConfigStore> store;
    std::unique_ptr<AppRuntime> runtime;
};

// Returns the message of a failed operation, or an empty text when it did not fail.
template <class T>
std::string failure_of(const core::Result<T>& result) {
    return result ? "" : result.error().message;
}

}  // namespace ravo::app
