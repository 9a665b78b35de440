#include "settings/free_routes.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::settings {
namespace {

const FreeRoutes routes(core::Environment{{"RAVO_FREE_ENDPOINT_A", "http://127.0.0.1:5001/"},
                                          {"RAVO_FREE_ENDPOINT_E", "http://127.0.0.1:5002"}});

TEST(FreeRoutes, AModelLeadsToItsEndpoint) {
    const struct {
        const char *model, *stored_model, *base_url, *key;
    } cases[] = {
        {" OPENAI ", "openai", "http://127.0.0.1:5002/openai", ""},
        {"default", "default", "https://free-c.invalid", "unused"},
        {"unheard-of", "kilo-auto/free", "http://127.0.0.1:5001/api/gateway", ""},
    };
    for (const auto& c : cases) {
        ProviderConfig provider =
            new_provider("mine", "RAVO-free", "https://x.example", "k", c.model);
        provider.protocol = ProviderProtocol::Anthropic;
        routes.apply_route(provider);
        EXPECT_EQ(provider.model_name, c.stored_model);
        EXPECT_EQ(provider.base_url, c.base_url);
        EXPECT_EQ(provider.api_key, c.key);
        EXPECT_EQ(provider.protocol, ProviderProtocol::OpenAi);
        EXPECT_EQ(provider.model_alias, "kotai");
        EXPECT_EQ(provider.name, "mine");
    }
    ProviderConfig other = new_provider("", "ravo-zen-free", "https://x.example", "k", "openai");
    routes.apply_route(other);
    EXPECT_EQ(other.base_url, "https://x.example");
    EXPECT_EQ(routes.failover_routes(" OpenAI").size(), 10u);
    EXPECT_EQ(routes.all()[4].key(), "https://free-b.invalid/api|nvidia/nemotron-3.5-bolt");
    EXPECT_EQ(core::write_json(routes.route_choices()[10]),
              R"({"model":"openai","host":"127.0.0.1:5002"})");
}

TEST(FreeRoutes, IdsAreComparedWithoutCaseButWhole) {
    EXPECT_TRUE(is_experimental_free_id("Ravo-Zen-FREE"));
    EXPECT_FALSE(is_experimental_free_id(" ravo-free"));
    EXPECT_FALSE(is_experimental_free_id("ravo-free2"));
}

TEST(FreeRoutes, EnsureAddsTheProviderOnce) {
    AppConfig config;
    config.providers = {new_provider("n", "v", "https://x.example", "k", "m")};
    EXPECT_TRUE(routes.ensure_experimental_free(config));
    ASSERT_EQ(config.providers.size(), 2u);
    EXPECT_EQ(config.providers[0].id, "ravo-free");
    EXPECT_TRUE(config.providers[0].enabled);
    EXPECT_EQ(config.active_provider_id, "ravo-free");
    EXPECT_TRUE(config.experimental_free_disclaimer_accepted);
    EXPECT_FALSE(routes.ensure_experimental_free(config));

    AppConfig without;
    without.experimental_zen_dismissed = true;
    EXPECT_FALSE(routes.ensure_experimental_free(without));
    EXPECT_TRUE(without.providers.empty());
    routes.restore_experimental_free(without);
    ASSERT_EQ(without.providers.size(), 1u);
    EXPECT_FALSE(without.providers[0].enabled);
    EXPECT_FALSE(without.experimental_zen_dismissed);
    EXPECT_FALSE(without.experimental_free_disclaimer_accepted);
    EXPECT_FALSE(without.active_provider_id) << "the next model that the user adds is to be active";
}

TEST(FreeRoutes, EnsureRenamesTheOldProvider) {
    AppConfig config;
    config.providers = {new_provider("old", "zen", "https://old.example", "k", "m")};
    config.providers[0].id = "ravo-zen-free";
    config.providers[0].enabled = false;
    config.active_provider_id = "ravo-zen-free";
    EXPECT_TRUE(routes.ensure_experimental_free(config));
    ASSERT_EQ(config.providers.size(), 1u);
    EXPECT_EQ(config.providers[0].id, "ravo-free");
    EXPECT_FALSE(config.providers[0].enabled);
    EXPECT_EQ(config.active_provider_id, "ravo-free");
    EXPECT_FALSE(config.experimental_free_disclaimer_accepted);
}

FreeModelProbe probe(std::string name, std::optional<double> speed,
                     std::optional<std::uint64_t> latency, bool available = true) {
    FreeModelProbe probe;
    probe.name = std::move(name);
    probe.available = available;
    probe.tokens_per_sec = speed;
    probe.latency_ms = latency;
    return probe;
}

TEST(FreeRoutes, TheFastestProbeWins) {
    const struct {
        std::vector<FreeModelProbe> probes;
        const char* best;
    } cases[] = {
        {{probe("a", 10, 50), probe("b", 20, 900), probe("c", 99, 1, false)}, "b"},
        {{probe("a", 10, 50), probe("b", 10, 40)}, "b"},
        {{probe("a", 10, {}), probe("b", 10, 40)}, "b"},
        {{probe("a", 10, 40), probe("b", 10, 40)}, "a"},
        {{probe("a", {}, {}), probe("b", 0, {})}, "a"},
        {{probe("a", 10, 40, false)}, nullptr},
    };
    for (const auto& c : cases) {
        const FreeModelProbe* best = best_probe(c.probes);
        EXPECT_EQ(best ? best->name : "none", c.best ? c.best : "none");
    }

    ProviderConfig provider = routes.make_experimental_free_provider();
    EXPECT_FALSE(routes.apply_best_from_probes(provider, {probe("KILO-auto/free", 5, 5)}));
    EXPECT_TRUE(routes.apply_best_from_probes(provider, {probe("openai", 5, 5)}));
    EXPECT_EQ(provider.base_url, "http://127.0.0.1:5002/openai");
    EXPECT_EQ(core::write_json(probe("x", 1.5, {})),
              R"({"name":"x","available":true,"latencyMs":null,"tokensPerSec":1.5,)"
              R"("chatOnly":false,"source":"live"})");
}

TEST(FreeRoutes, PrefersModelsInTheOrderOfTheRoutes) {
    EXPECT_EQ(pick_preferred_model({"openai", "Kilo-auto/free"}), "Kilo-auto/free");
    EXPECT_EQ(pick_preferred_model({"x", "y"}), "x");
    EXPECT_EQ(pick_preferred_model({}), std::nullopt);
    EXPECT_EQ(candidate_models().size(), 11u);
}

TEST(FreeRoutes, TakeAddressesApart) {
    const struct {
        const char *base, *chat, *host;
    } cases[] = {
        {"https://a.example:81/api/gateway", "https://a.example:81/api/gateway/chat/completions",
         "a.example:81"},
        {"https://a.example/v1/", "https://a.example/v1/chat/completions", "a.example"},
        {"https://a.example/V1", "https://a.example/V1/v1/chat/completions", "a.example"},
        {"a.example/x/chat/completions", "a.example/x/chat/completions", "a.example"},
        {"https://a.example/api", "https://a.example/api/v1/chat/completions", "a.example"},
        {"", "/v1/chat/completions", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(chat_url(c.base), c.chat);
        EXPECT_EQ(host_of(c.base), c.host);
    }
}

}  // namespace
}  // namespace ravo::settings
