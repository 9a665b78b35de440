#include "gateway/policy/upstream_url.hpp"

#include <gtest/gtest.h>

#include "settings/free_routes.hpp"
#include "settings/vendors.hpp"

namespace ravo::policy {
namespace {

TEST(UpstreamUrl, NamesTheVersionOnce) {
    const struct {
        const char *base, *path, *query, *url;
    } cases[] = {
        {"https://a.example/v1/", "/v1/models", "", "https://a.example/v1/models"},
        {"https://a.example//", "//v1/models", "?a=/v1/", "https://a.example/v1/models?a=/v1/"},
        {"https://a.example/api/v3", "v1//responses", "", "https://a.example/api/v3/responses"},
        {"https://a.example/v1", "v1", "", "https://a.example/v1/v1"},
        {"https://a.example/v1", "v1beta/x", "", "https://a.example/v1/v1beta/x"},
    };
    for (const auto& c : cases) EXPECT_EQ(build_target_url(c.base, c.path, c.query), c.url);
}

settings::ProviderConfig provider(std::string vendor, std::string_view base_url,
                                  std::string model) {
    return settings::new_provider("", std::move(vendor), base_url, "", std::move(model));
}

TEST(UpstreamUrl, FreeRoutesTakeChatAtOneAddress) {
    const settings::FreeRoutes routes({{"RAVO_FREE_ENDPOINT_A", "https://a.example"}});
    const auto free = routes.probe_provider(routes.all()[0].base_url, routes.all()[0].model);
    EXPECT_EQ(chat_target(free, "v1/chat/completions", "?q"),
              "https://a.example/api/gateway/chat/completions?q");
    EXPECT_EQ(chat_target(free, "v1/embeddings"), "https://a.example/api/gateway/v1/embeddings");
    EXPECT_EQ(chat_target(provider("custom", "https://a.example/api/gateway", "m"),
                          "v1/chat/completions"),
              "https://a.example/api/gateway/v1/chat/completions");
}

TEST(UpstreamUrl, MessagesGoToProvidersAndVendorsThatTakeThem) {
    auto any = provider("custom", "https://a.example/x", "m");
    EXPECT_EQ(native_messages_base(any), std::nullopt);
    any.protocol = settings::ProviderProtocol::Anthropic;
    EXPECT_EQ(native_messages_base(any), "https://a.example/x");
    const auto* vendor = settings::vendor_by_id("deepseek");
    const auto at = [&](std::string_view address) {
        return native_messages_base(provider("deepseek", address, "m"));
    };
    EXPECT_EQ(at(vendor->openai_base_url), vendor->anthropic_base_url);
    EXPECT_EQ(at("https://relay.example/v1"), std::nullopt);  // a relay's key is not for the vendor
    const auto* without = settings::vendor_by_id("stepfun");
    EXPECT_EQ(native_messages_base(provider("stepfun", without->openai_base_url, "m")),
              std::nullopt);
}

TEST(UpstreamUrl, ResponsesGoToCodingPlans) {
    const struct {
        const char *base, *model;
        bool native;
    } cases[] = {
        {"https://Volcengine.example/API/v3/", "m", true},
        {"https://ark.volces.com/api/coding", "m", true},
        {"https://volcengine.example/v1", "m", false},
        {"https://a.example/api/v3", "m", false},
        {"https://a.example/v1", "Ark-Code-latest", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(provider_supports_native_responses(provider("", c.base, c.model)), c.native)
            << c.base << " " << c.model;
}

}  // namespace
}  // namespace ravo::policy
