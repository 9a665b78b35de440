#include "gateway/state.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>

#include "core/error_hint.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/routes.hpp"
#include "gateway/upstreams.hpp"
#include "platform/processes.hpp"

namespace ravo::gateway {

using namespace std::chrono_literals;
namespace log = core::log;

namespace {

constexpr auto kFlushEvery = 20s;
constexpr auto kCircuitOpenFor = 30s;

// A name could stand for another machine tomorrow.
bool is_ip_address(const std::string& host) {
    in6_addr address;
    if (host.starts_with('[') && host.ends_with(']'))
        return inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &address) == 1;
    return inet_pton(AF_INET, host.c_str(), &address) == 1;
}

}  // namespace

GatewayState::GatewayState(net::Loops& loops, std::shared_ptr<core::ConfigStore> config_store,
                           const core::Clock& clock, net::Sleep sleep)
    : loops(loops),
      config_store(std::move(config_store)),
      clock(clock),
      sleep(std::move(sleep)),
      client_keys(this->config_store->paths().config_dir),
      key_pools(this->config_store->paths().config_dir),
      strategy_boxes(this->config_store->paths().config_dir),
      model_registry(this->config_store->paths().config_dir),
      request_rules(this->config_store->paths().config_dir),
      stats(clock),
      flusher_([this] { flush_regularly(); }) {
    const auto key = config()->gateway_client_api_key;
    client_keys.amend([key](auto& file) { return policy::ensure_primary(file.keys, key); });
}

GatewayState::~GatewayState() {
    stop();
    {
        std::lock_guard lock(flushing_);
        ended_ = true;
    }
    ending_.notify_all();
    flusher_.join();
    {
        std::lock_guard lock(listening_);
        draining_.clear();
    }
    flush_usage();
}

core::Result<std::string> GatewayState::start() {
    std::lock_guard lock(listening_);
    std::erase_if(draining_, [](const Listener& listener) { return listener.drained->load(); });
    if (!listener_) {
        auto server = bind_with_fallback(*config_store->config());
        if (!server) return server.error();
        listener_ = std::move(*server);
        settings_.write([&](Settings& settings) {
            settings.bound_port = listener_->port();
            settings.source = nullptr;
        });
        log::info("RAVO gateway started", {{"bound_addr", listener_->address()}});
    }
    return config()->listen_url();
}

void GatewayState::stop() {
    std::lock_guard lock(listening_);
    if (!listener_) return;
    settings_.write([&](Settings& settings) {
        settings.bound_port.reset();
        settings.source = nullptr;
    });
    const auto drained = std::make_shared<std::atomic<bool>>(false);
    listener_->stop([drained] {
        log::info("RAVO gateway stopped");
        *drained = true;
    });
    draining_.push_back({std::move(listener_), drained});
}

bool GatewayState::is_running() const {
    return settings_.read([](const Settings& settings) { return settings.bound_port.has_value(); });
}

core::Result<std::unique_ptr<net::Server>> GatewayState::bind_with_fallback(
    const core::AppConfig& config) {
    const std::string host = config.bind_host();
    const auto candidates = config.port_candidates();
    std::vector<std::string> ports;
    for (const auto port : candidates) ports.push_back(std::to_string(port));
    log::info(
        "gateway bind started",
        {{"host", host}, {"requested_port", config.port}, {"candidates", core::join(ports, ", ")}});
    if (!is_ip_address(host))
        return core::Error{fmt::format("监听地址无效 {}:{} — {}", host, config.port,
                                       "invalid socket address syntax")};
    std::string hint;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        const auto port = candidates[i];
        auto server = net::Server::listen(loops, host, port, routes(*this));
        if (!server) {
            hint = core::format_bind_error(host, port, server.error());
            log::warning("bind failed, trying next candidate",
                         {{"host", host}, {"port", port}, {"candidate_index", i}, {"error", hint}});
            continue;
        }
        log::info("gateway listener bound", {{"host", host},
                                             {"port", (*server)->port()},
                                             {"requested_port", config.port},
                                             {"candidate_index", i}});
        if (i > 0)
            log::warning("port fallback: bound alternate port",
                         {{"host", host}, {"requested", config.port}, {"bound", port}});
        return server;
    }
    return core::Error{hint};
}

core::ConfigSnapshot GatewayState::config() {
    const auto newest = config_store->config();
    const auto [source, seen] = settings_.read(
        [](const Settings& settings) { return std::pair(settings.source, settings.seen); });
    if (source == newest) return seen;
    // Before anybody sees the new settings: from then on, the old key opens nothing.
    if (seen && seen->gateway_client_api_key != newest->gateway_client_api_key)
        client_keys.amend([store = config_store](auto& file) {
            return policy::replace_primary_key(file.keys, store->config()->gateway_client_api_key);
        });
    return settings_.write([&](Settings& settings) {
        settings.source = settings.seen = newest;
        settings.without_native_messages.clear();
        if (settings.bound_port && *settings.bound_port != newest->port) {
            auto bound = std::make_shared<core::AppConfig>(*newest);
            bound->port = *settings.bound_port;
            settings.seen = std::move(bound);
        }
        return settings.seen;
    });
}

std::optional<core::ProviderConfig> GatewayState::active_provider() {
    const auto settings = config();
    const auto* provider = primary_provider(*settings);
    return provider ? std::optional(*provider) : std::nullopt;
}

void GatewayState::flush_usage() {
    const auto flush = [](auto& store, std::string_view failure) {
        if (const auto synced = store.sync(); !synced)
            log::warning(failure, {{"error", synced.error().chain()}});
    };
    flush(key_pools, "保存 API Key 池用量失败");
    flush(client_keys, "保存入站密钥用量失败");
    flush(strategy_boxes, "strategy boxes not read");
    flush(model_registry, "model registry not read");
    flush(request_rules, "request rules not read");
}

void GatewayState::flush_regularly() {
    std::unique_lock lock(flushing_);
    while (!ending_.wait_for(lock, kFlushEvery, [&] { return ended_; })) {
        flush_usage();
        if (active_requests == 0) platform::return_unused_memory();
    }
}

void GatewayState::trip_circuit(const std::string& route_key) {
    circuits_.write([&](auto& circuits) { circuits[route_key] = clock.steady(); });
}

void GatewayState::reset_circuit(const std::string& route_key) {
    circuits_.write([&](auto& circuits) { circuits.erase(route_key); });
}

std::optional<std::chrono::nanoseconds> GatewayState::circuit_remaining(
    const std::string& route_key) {
    return circuits_.write([&](auto& circuits) -> std::optional<std::chrono::nanoseconds> {
        const auto tripped = circuits.find(route_key);
        if (tripped == circuits.end()) return std::nullopt;
        const auto left = tripped->second + kCircuitOpenFor - clock.steady();
        if (left > 0s) return left;
        circuits.erase(tripped);
        return std::nullopt;
    });
}

bool GatewayState::lacks_native_messages(const std::string& provider_id) {
    return settings_.read([&](const Settings& settings) {
        return settings.without_native_messages.contains(provider_id);
    });
}

void GatewayState::note_no_native_messages(const std::string& provider_id) {
    settings_.write(
        [&](Settings& settings) { settings.without_native_messages.insert(provider_id); });
}

std::optional<InboundTarget> GatewayState::note_client_key_use(
    const net::Headers& headers, const std::vector<std::string>& accepted_keys,
    const std::optional<net::Peer>& peer, std::string_view request_id) {
    auto client = inbound_target(headers, accepted_keys, peer);
    if (!client) return client;
    log::info("inbound client key matched", {{"request_id", request_id},
                                             {"client_key", core::mask_secret(client->client_key)},
                                             {"client_label", client->client_label},
                                             {"client_ip", client->client_ip}});
    client_keys.count([&](auto& file) {
        return policy::record_request(file.keys, client->client_key, client->client_label,
                                      client->client_ip, clock.utc());
    });
    return client;
}

policy::TrafficStatsView GatewayState::traffic_stats() const {
    return stats.snapshot(active_requests.load());
}

}  // namespace ravo::gateway
