// What tests of the gateway share. The settings are in a temporary folder, and the clock moves when
// the gateway waits.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/testing.hpp"
#include "gateway/policy/stores.hpp"
#include "gateway/request/state.hpp"
#include "settings/config_store.hpp"

namespace ravo::gateway {

// An answer in Chat Completions, in which the model says "Hello".
inline constexpr const char* kAnswer =
    R"({"choices":[{"finish_reason":"stop","message":{"content":"Hello"}}],"model":"up",)"
    R"("usage":{"completion_tokens":2,"prompt_tokens":5}})";

// Waits take no time. They move the clock and are recorded.
class FakeWaits {
public:
    explicit FakeWaits(core::FakeClock& clock) : clock_(clock) {}

    // While this is true, waits never end.
    std::atomic<bool> never_end = false;

    net::Sleep sleep() {
        return [this](std::chrono::nanoseconds time) -> net::Task<> {
            waits_.write([&](auto& waits) {
                waits.push_back(
                    std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
            });
            net::Gate end;
            if (never_end) co_await end;
            clock_.advance(time);
        };
    }
    // Returns the waits since the last call, in milliseconds.
    std::vector<std::int64_t> taken() {
        return waits_.write([](auto& waits) { return std::exchange(waits, {}); });
    }

private:
    core::FakeClock& clock_;
    core::Guarded<std::vector<std::int64_t>> waits_;
};

inline settings::ProviderConfig provider_at(const std::string& id, const std::string& url) {
    settings::ProviderConfig provider =
        settings::new_provider(id, "custom", url, "key-" + id, "up-" + id);
    provider.id = id;
    return provider;
}

// Changes a store's content. `change` can't fail.
template <class Store, class Change>
void edit(Store& store, Change change) {
    store
        .edit([&](auto& content) -> core::Result<void> {
            change(content);
            return {};
        })
        .value();
}

// The settings of a gateway, and its time.
class TestSettings {
public:
    explicit TestSettings(settings::AppConfig config = {},
                          const core::Environment& environment = {}) {
        config.port = 0;
        config.port_fallback_enabled = false;
        config.experimental_zen_dismissed = true;
        config.workspace_rules.docs_enabled = false;
        store = std::make_shared<settings::ConfigStore>(paths, settings::FreeRoutes(environment));
        set([&](settings::AppConfig& first) { first = std::move(config); });
    }

    template <class Change>
    void set(Change change) {
        store->edit_config(change).value();
    }

    core::TempDir directory;
    settings::AppPaths paths{directory.path()};
    core::FakeClock clock;
    FakeWaits waits{clock};
    std::shared_ptr<settings::ConfigStore> store;
};

// The state of a gateway that has no listener.
class TestState : public TestSettings {
public:
    using TestSettings::TestSettings;

    GatewayState state{store, std::make_shared<policy::Stores>(paths.config_dir), clock,
                       waits.sleep()};
};

}  // namespace ravo::gateway
