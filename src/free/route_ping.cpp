#include "free/route_ping.hpp"

#include "core/log.hpp"
#include "net/client.hpp"
#include "net/side_by_side.hpp"

namespace ravo::free_models {
namespace {

using namespace std::chrono_literals;
using core::log::Field;

net::Call ping(const settings::ProviderConfig& provider) {
    const json::object body{
        {"model", provider.model_name},
        {"messages", json::array{json::object{{"role", "user"}, {"content", "ping"}}}},
        {"max_tokens", 8},
        {"stream", false}};
    net::Headers headers{{"content-type", "application/json"}};
    if (!provider.api_key.empty()) headers.set("authorization", "Bearer " + provider.api_key);
    return {"POST", settings::chat_url(provider.base_url), std::move(headers),
            core::write_sorted(body), 18s};
}

net::Task<bool> probe_one(settings::ProviderConfig provider) {
    const Field action("action", "free_route_ping"), model("model", provider.model_name);
    if (settings::leads_nowhere(provider.base_url)) {
        core::log::warning("free route ping probe failed",
                           {action, model, {"error", settings::kNoFreeAddress}});
        co_return false;
    }
    const auto answer = co_await net::send(ping(provider));
    if (!answer) {
        core::log::warning("free route ping probe failed",
                           {action, model, {"error", answer.error().message}});
        co_return false;
    }
    if (answer->status >= 200 && answer->status <= 299) co_return true;
    core::log::warning("free route ping probe returned non-success",
                       {action, model, {"status", answer->status}});
    co_return false;
}

}  // namespace

net::Task<std::vector<settings::FreeModelProbe>> probe_free_models(
    const settings::FreeRoutes& free_routes) {
    const auto& routes = free_routes.all();
    std::vector<settings::FreeModelProbe> probes(routes.size());
    const auto probe = [&](std::size_t i) -> net::Task<> {
        auto provider = free_routes.probe_provider(routes[i].base_url, routes[i].model);
        const bool answers = co_await probe_one(std::move(provider));
        probes[i].name = routes[i].model;
        probes[i].available = answers;
        probes[i].category =
            answers ? settings::ProbeCategory::Ok : settings::ProbeCategory::Transient;
    };
    co_await net::side_by_side(routes.size(), routes.size(), probe);
    co_return probes;
}

}  // namespace ravo::free_models
