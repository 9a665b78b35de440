// What all requests of the gateway share, and the gateway's own life: starting, stopping and
// keeping what it counted.
//
// There is one state in a program. Every part of it guards itself, so that a request that only
// needs the keys never waits for anything else; any thread may call it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>

#include "core/config_store.hpp"
#include "core/guarded.hpp"
#include "core/shared_store.hpp"
#include "gateway/inbound.hpp"
#include "gateway/policy/client_keys.hpp"
#include "gateway/policy/key_pools.hpp"
#include "gateway/policy/member_order.hpp"
#include "gateway/policy/model_registry.hpp"
#include "gateway/policy/request_rules.hpp"
#include "gateway/policy/strategy_boxes.hpp"
#include "gateway/policy/traffic_stats.hpp"
#include "net/loop.hpp"
#include "net/server.hpp"

namespace ravo::gateway {

// The last request that was answered by an upstream.
struct ProxyHit {
    std::string provider_id;
    std::string provider;
    std::string path;
    std::string client;
    std::string mode;  // how it was served: "openai_direct", "anthropic_native", ...
    core::UtcTime at{};
    bool failover = false;         // not by the first upstream that was to serve it
    bool workspace_rules = false;  // with the user's rules in it
};

class GatewayState {
public:
    GatewayState(net::Loops& loops, std::shared_ptr<core::ConfigStore> config_store,
                 const core::Clock& clock = core::Clock::system(), net::Sleep sleep = net::sleep);
    // Closes the listener and writes what was counted.
    ~GatewayState();

    // Listens on the first free port of the configuration and returns the address for clients.
    // When the gateway runs already, returns that address and does nothing.
    core::Result<std::string> start();
    // Takes no more connections. Answers that are being sent are finished.
    void stop();
    bool is_running() const;

    // The newest settings. While the gateway runs, `port` is the one it listens on.
    core::ConfigSnapshot config();
    // The provider that serves when nothing else is said; nothing when all are disabled.
    std::optional<core::ProviderConfig> active_provider();

    // Writes what was counted since the last time and takes over what other programs wrote into the
    // stores. Waits for the disk. Runs by itself every 20 seconds.
    void flush_usage();

    // An upstream that refused its key is left alone for a while.
    void trip_circuit(const std::string& route_key);
    void reset_circuit(const std::string& route_key);
    std::optional<std::chrono::nanoseconds> circuit_remaining(const std::string& route_key);

    // Providers whose native Messages endpoint turned out not to exist, until the settings change.
    bool lacks_native_messages(const std::string& provider_id);
    void note_no_native_messages(const std::string& provider_id);

    // Identifies the client behind a request and counts the request for its key.
    std::optional<InboundTarget> note_client_key_use(const net::Headers& headers,
                                                     const std::vector<std::string>& accepted_keys,
                                                     const std::optional<net::Peer>& peer,
                                                     std::string_view request_id);

    policy::TrafficStatsView traffic_stats() const;

    net::Loops& loops;
    const std::shared_ptr<core::ConfigStore> config_store;
    const core::Clock& clock;
    const net::Sleep sleep;

    core::SharedStore<policy::ClientKeysFile> client_keys;
    core::SharedStore<policy::ApiKeyPoolsFile> key_pools;
    core::SharedStore<policy::StrategyBoxFile> strategy_boxes;
    core::SharedStore<policy::ModelRegistryFile> model_registry;
    core::SharedStore<policy::RequestRulesFile> request_rules;
    core::Guarded<policy::StrategyRuntime> strategy_runtime;
    core::Guarded<policy::KeyCursors> key_cursors;

    policy::GatewayStatsCollector stats;
    core::Guarded<std::optional<ProxyHit>> last_hit;
    std::atomic<std::uint64_t> active_requests{0};

private:
    // The settings as requests see them, made again whenever the file or the port changes.
    struct Settings {
        core::ConfigSnapshot source;
        core::ConfigSnapshot seen;
        std::optional<std::uint16_t> bound_port;
        std::set<std::string> without_native_messages;
    };
    struct Listener {
        std::unique_ptr<net::Server> server;
        std::shared_ptr<std::atomic<bool>> drained;
    };

    core::Result<std::unique_ptr<net::Server>> bind_with_fallback(const core::AppConfig& config);
    void flush_regularly();

    core::Guarded<Settings> settings_;
    core::Guarded<std::map<std::string, core::SteadyTime>> circuits_;

    // Keeps starts and stops from overlapping. They wait for the loops, so nothing on a loop may
    // wait for them.
    std::mutex listening_;
    std::unique_ptr<net::Server> listener_;
    std::vector<Listener> draining_;

    std::mutex flushing_;
    std::condition_variable ending_;
    bool ended_ = false;
    std::thread flusher_;
};

}  // namespace ravo::gateway
