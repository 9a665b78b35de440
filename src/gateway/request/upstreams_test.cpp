#include "gateway/request/upstreams.hpp"

#include <gtest/gtest.h>

#include "gateway/request/testing.hpp"

namespace ravo::gateway {
namespace {

using Texts = std::vector<std::string>;
using policy::StrategyBox;

StrategyBox box(std::string id, std::vector<policy::StrategyMember> members) {
    StrategyBox box;
    box.id = box.name = id;
    box.public_model_id = " " + id + "-model ";
    box.members = std::move(members);
    return box;
}

class Upstreams : public testing::Test {
protected:
    Upstreams() {
        for (const char* id : {"a", "b", "c", "off", "b"})
            config.providers.push_back(provider_at(id, "http://" + std::string(id)));
        config.providers[3].enabled = false;
    }
    // Returns the id of each provider, together with the model that it is asked for.
    Texts route(std::string_view model = "any") {
        Texts names;
        for (const auto& provider : request_route(gateway.state, config, model).providers)
            names.push_back(provider.id + ":" + provider.model_name);
        return names;
    }

    settings::AppConfig config;
    TestState gateway;
};

TEST_F(Upstreams, AreTheActiveProviderAndThenTheOthers) {
    const struct {
        std::optional<std::string> active;
        bool failover;
        Texts route;
    } cases[] = {
        {"b", true, {"b:up-b", "a:up-a", "c:up-c"}},
        {"b", false, {"b:up-b"}},
        {"off", false, {"a:up-a"}},
        {std::nullopt, true, {"a:up-a", "b:up-b", "c:up-c"}},
    };
    for (const auto& c : cases) {
        config.active_provider_id = c.active;
        config.failover_enabled = c.failover;
        EXPECT_EQ(route(), c.route);
    }
    config.providers[0].base_url = config.listen_url() + "/v1";
    EXPECT_EQ(route(), (Texts{"b:up-b", "c:up-c"})) << "the gateway never asks itself";
    for (auto& provider : config.providers) provider.enabled = false;
    EXPECT_EQ(route(), Texts{});
}

TEST_F(Upstreams, AreTheMembersOfABoxThatIsAskedFor) {
    edit(gateway.state.stores->strategy_boxes, [](auto& file) {
        file.boxes = {box("one", {{"b", "x"}, {"off", "y"}, {"c", "w"}, {"b", "z"}, {"?", "x"}}),
                      box("idle", {{"off", "x"}}), box("two", {{"c", "v"}}),
                      box("two", {{"a", "v"}})};
        file.boxes[2].enabled = false;
    });
    edit(gateway.state.stores->model_registry,
         [](auto& file) { policy::set_enabled(file.entries, "c", "w", false); });
    const Texts plain{"a:up-a", "b:up-b", "c:up-c"};
    EXPECT_EQ(route(" one-model"), (Texts{"b:x", "b:z"}));
    EXPECT_EQ(route("two-model"), Texts{"a:v"});
    EXPECT_EQ(route("One-model"), plain);
    EXPECT_EQ(route("one"), plain);
    EXPECT_EQ(route("idle-model"), plain);
    config.providers[0].model_name = "one-model";
    EXPECT_EQ(route(), (Texts{"b:x", "b:z"})) << "the active provider stands for a box";
}

TEST_F(Upstreams, GetTheKeysOfTheirPoolInTurn) {
    edit(gateway.state.stores->key_pools, [](policy::ApiKeyPoolsFile& file) {
        file.pools = {{"p", "pool", "b", {}, {}}, {"q", "off", "c", {}, {}}};
        for (const char* key : {"one", "two", "three"})
            file.pools[0].keys.push_back({key, key, true, {}, {}});
        file.pools[1].keys.push_back({"k", "never", false, {}, {}});
    });
    edit(gateway.state.stores->strategy_boxes, [](auto& file) {
        file.boxes = {box("one", {{"b", "x"}, {"b", "y"}, {"c", "z"}})};
    });
    const settings::FreeRoutes free_routes({});
    core::Guarded<std::map<std::string, int>> counts;
    std::vector<std::thread> requests;
    for (int i = 0; i < 50; ++i)
        requests.emplace_back([&] {
            const auto route = request_route(gateway.state, config, "one-model");
            for (auto& attempt : upstream_attempts(route, config, free_routes)) {
                draw_key(gateway.state, attempt);
                const std::string key = attempt.provider.api_key;
                draw_key(gateway.state, attempt);
                EXPECT_EQ(attempt.provider.api_key, key) << "the same in every pass";
                counts.write([&](auto& counts) { ++counts[key]; });
            }
        });
    for (auto& request : requests) request.join();
    EXPECT_EQ(counts.copy(),
              (std::map<std::string, int>{{"one", 34}, {"three", 33}, {"two", 33}, {"key-c", 50}}));
}

TEST_F(Upstreams, TheFreeProviderStandsForAllFreeRoutes) {
    const settings::FreeRoutes free_routes(
        {{"RAVO_FREE_ENDPOINT_A", "http://one"}, {"RAVO_FREE_ENDPOINT_B", "http://two"}});
    Route route;
    route.providers = {config.providers[0], free_routes.make_experimental_free_provider(),
                       config.providers[1]};
    route.providers[1].api_key = "of no use";
    const std::size_t routes = 7;  // the free routes whose endpoint is set

    const auto attempts = upstream_attempts(route, config, free_routes);
    ASSERT_EQ(attempts.size(), routes + 2);
    EXPECT_EQ(attempts[2].provider.base_url, "http://one/api/gateway");
    EXPECT_EQ(attempts[2].provider.model_name, free_routes.all()[1].model);
    EXPECT_EQ(attempts[2].provider.api_key, "");
    EXPECT_TRUE(attempts[2].free_route);
    EXPECT_FALSE(attempts[2].has_key());
    EXPECT_EQ(attempts[2].position, 2u);

    config.failover_enabled = false;
    EXPECT_EQ(upstream_attempts(route, config, free_routes).size(), 3u);
}

}  // namespace
}  // namespace ravo::gateway
