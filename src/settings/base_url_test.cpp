#include "settings/base_url.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "settings/vendors.hpp"

namespace ravo::settings {
namespace {

constexpr auto kOpenAi = ProviderProtocol::OpenAi;
constexpr auto kAnthropic = ProviderProtocol::Anthropic;

TEST(BaseUrl, EndsWhereTheVersionEnds) {
    const struct {
        const char* typed;
        ProviderProtocol protocol;
        const char* resolved;
    } cases[] = {
        {"https://x.example/v1/", kOpenAi, "https://x.example/v1"},
        {"https://x.example/api/v3/v1", kOpenAi, "https://x.example/api/v3"},
        {"https://x.example/api/coding/v3/v1", kOpenAi, "https://x.example/api/coding/v3"},
        {"https://x.example/api/paas/v4/v1", kOpenAi, "https://x.example/api/paas/v4"},
        {"https://x.example/api/paas/v4", kOpenAi, "https://x.example/api/paas/v4"},
        {"https://x.example/v4/v1", kOpenAi, "https://x.example/v4/v1"},
        {"https://x.example/compatible-mode", kOpenAi, "https://x.example/compatible-mode/v1"},
        {"https://x.example///", kOpenAi, "https://x.example/v1"},
        {"https://ark.volces.com/api/v3", kOpenAi, "https://ark.volces.com/api/v3"},
        {"https://ark.volces.com/v3", kOpenAi, "https://ark.volces.com/v3"},
        {"https://ark.volces.com/v3/v1", kOpenAi, "https://ark.volces.com/v3"},
        {"https://x.example/x/v3", kOpenAi, "https://x.example/x/v3/v1"},
        {"https://x.example/v3/v1", kOpenAi, "https://x.example/v3/v1"},
        {"https://x.example/v1/v1", kOpenAi, "https://x.example/v1/v1"},
        {"https://x.example/V1", kOpenAi, "https://x.example/V1/v1"},
        {"", kOpenAi, "/v1"},
        {"/", kAnthropic, ""},
        {"https://x.example/anthropic/", kAnthropic, "https://x.example/anthropic"},
        {"https://x.example/api/v3/v1", kAnthropic, "https://x.example/api/v3"},
    };
    for (const auto& c : cases) {
        const std::string resolved = resolve_provider_base_url(c.typed, c.protocol, true);
        EXPECT_EQ(resolved, c.resolved) << c.typed;
        EXPECT_EQ(resolve_provider_base_url(resolved, c.protocol, true), resolved);
    }
}

TEST(BaseUrl, IsKeptWhenTheUserWantsItSo) {
    const core::LogCapture log;
    EXPECT_EQ(resolve_provider_base_url("https://x.example/api/v3/v1//", kOpenAi, false),
              "https://x.example/api/v3/v1");
    EXPECT_TRUE(
        log.has("kept as configured (auto_adapt disabled) "
                "raw=https://x.example/api/v3/v1 protocol=OpenAi"));
}

TEST(ProviderCatalog, KnowsWhereVendorsListTheirModels) {
    EXPECT_EQ(vendor_by_id("DeepSeek"), nullptr);
    ASSERT_NE(vendor_by_id("deepseek"), nullptr);
    EXPECT_TRUE(vendor_by_id("deepseek")->anthropic_base_url->ends_with("/anthropic"));
    EXPECT_TRUE(vendor_by_id("tencent")->manual_model_name_only);
    EXPECT_TRUE(is_volcengine_address(vendor_by_id("volcengine")->openai_base_url));

    const struct {
        const char *base, *list;
    } cases[] = {
        {"https://x.example///", "https://x.example/v1/models"},
        {" https://x.example/api/paas/v4/ ", "https://x.example/api/paas/v4/models"},
        {"https://x.example/api/coding/v3", "https://x.example/api/coding/v3/models"},
        {"https://x.example/v3", "https://x.example/v3/v1/models"},
        {"https://ark.volces.com/v3", "https://ark.volces.com/v3/models"},
        {"https://x.example/V1", "https://x.example/V1/v1/models"},
        {"", "/v1/models"},
    };
    for (const auto& c : cases) EXPECT_EQ(resolve_models_list_url(c.base), c.list);

    EXPECT_EQ(resolve_models_base_url("deepseek", "https://API.deepseek.com/anthropic"),
              "https://api.deepseek.com/v1");
    for (const char* other : {"https://relay.example/v1", "http://api.deepseek.com/v1"})
        EXPECT_EQ(resolve_models_base_url("deepseek", other), other)
            << "the key typed for it is not for the vendor";
}

TEST(ProviderCatalog, RecognisesEndpointsWithoutAList) {
    EXPECT_TRUE(models_discovery_unsupported_reason("https://x.example/API/PLAN/V3/"));
    EXPECT_TRUE(models_discovery_unsupported_reason("https://x.example/api/plan/x"));
    EXPECT_FALSE(models_discovery_unsupported_reason("https://x.example/api/plan"));
}

}  // namespace
}  // namespace ravo::settings
