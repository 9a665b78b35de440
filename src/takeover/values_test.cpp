#include "takeover/values.hpp"

#include <gtest/gtest.h>

namespace ravo::takeover {
namespace {

settings::ProviderConfig provider(std::string id, std::string alias, std::string model) {
    settings::ProviderConfig provider;
    provider.id = std::move(id);
    provider.model_alias = std::move(alias);
    provider.model_name = std::move(model);
    return provider;
}

TEST(TakeoverValues, FillTheVariablesOfAProfile) {
    settings::AppConfig config;
    config.port = 9878;
    config.allow_lan_access = true;
    config.gateway_client_api_key = "  ";
    const std::string key = settings::default_gateway_client_api_key();
    const std::map<std::string, std::string> expected{
        {"BASE", "http://127.0.0.1:9878"},
        {"CHAT", "http://127.0.0.1:9878/v1/chat/completions"},
        {"KEYS", key + " " + key},
        {"OTHER", "{other}"}};
    EXPECT_EQ(resolve_env(config, {{"BASE", "{anthropic_base}"},
                                   {"CHAT", "{openai_base}/chat/completions"},
                                   {"KEYS", "{client_key} {client_key}"},
                                   {"OTHER", "{other}"}}),
              expected);
    config.gateway_client_api_key = " abc ";
    EXPECT_EQ(gateway_endpoint_and_key(config).client_key, "abc");
}

TEST(TakeoverValues, ListEachPublicModelOnce) {
    auto hidden = provider("1", "hidden", "x");
    hidden.enabled = false;
    settings::FreeModelProbe probe;
    probe.name = "Free/Model";
    probe.chat_only = true;
    using Models = std::vector<RavoModelSpec>;
    EXPECT_EQ(enabled_public_models({hidden}, {probe}), (Models{{"kotai", false}}));
    EXPECT_EQ(enabled_public_models(
                  {hidden, provider("2", "fast", "free/model"), provider("3", " fast ", "y"),
                   provider("ravo-free", "", "free/model")},
                  {probe}),
              (Models{{"fast", false}, {"kotai", true}}));
}

}  // namespace
}  // namespace ravo::takeover
