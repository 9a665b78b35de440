#include "app/provider_view.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::app {
namespace {

using settings::ProviderConfig;

TEST(ProviderView, ShowsAProviderAndComesBackAsInput) {
    ProviderConfig provider =
        settings::new_provider("n", "v", "https://x.example/v1", "12345678", "m");
    provider.id = "p1";
    provider.last_checked_at = core::parse_time("2026-01-05T09:30:00Z");
    const json::value view = core::to_value(provider_view(provider, {}));
    EXPECT_EQ(
        core::write_compact(view),
        R"({"id":"p1","name":"n","provider":"v","base_url":"https://x.example/v1",)"
        R"("api_key":"12345678","api_key_masked":"********","model_name":"m",)"
        R"("model_alias":null,"public_model_id":"kotai","protocol":"openai","enabled":true,)"
        R"("status":"Unknown","last_checked_at":"2026-01-05T09:30:00Z","last_error":null,)"
        R"("auto_adapt_base_url":true,"tool_text_retry_enabled":false,)"
        R"("tool_text_retry_extra":0,"experimental":false,"trouble":null,"last_answer_at":null})");
    const auto input = core::from_value<ProviderInput>(view);
    ASSERT_TRUE(input) << input.error().message;
    EXPECT_EQ(input->id, "p1");
}

TEST(ProviderInput, TakesWhatAPageMaySend) {
    const struct {
        const char *text, *answer;
    } cases[] = {
        {R"({"name":"n","provider":"v","base_url":"b","api_key":"k","model_name":"m","enabled":true})",
         R"([null,"n","v","b","k","m",null,"openai",true,true,false,0])"},
        {R"([null,"n","v","b","k","m","a","OpenAI",false])",
         R"([null,"n","v","b","k","m","a","openai",false,true,false,0])"},
        {R"([null,"n","v","b","k","m","a","OpenAI"])",
         "invalid length 8, expected struct ProviderInput with 12 elements"},
        {R"({"name":"n","provider":"v","base_url":"b","api_key":"k","model_name":"m"})",
         "missing field `enabled`"},
        {R"({"enabled":null})", "invalid type: null, expected a boolean"},
        {R"({"tool_text_retry_extra":-1})", "invalid value: integer `-1`, expected u32"},
    };
    for (const auto& c : cases) {
        const auto input = core::from_value<ProviderInput>(core::parsed(c.text));
        if (!input) {
            EXPECT_EQ(input.error().message, c.answer);
            continue;
        }
        json::array values;
        const json::value written = core::to_value(*input);
        for (const auto& member : written.get_object()) values.push_back(member.value());
        EXPECT_EQ(core::write_compact(values), c.answer);
    }
}

}  // namespace
}  // namespace ravo::app
