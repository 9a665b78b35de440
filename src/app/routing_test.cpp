// Tests that requests follow the pools, boxes, rules and presets of the user.
#include <gmock/gmock.h>

#include "app/key_pools.hpp"
#include "app/presets.hpp"
#include "app/providers.hpp"
#include "app/request_rules.hpp"
#include "app/strategy_boxes.hpp"
#include "app/testing.hpp"

using namespace ravo;
using namespace ravo::app;
using testing::ElementsAre, testing::IsEmpty;

namespace {

struct Routing : testing::Test {
    Routing() {
        upstream.answers(
            {{.body = R"({"choices":[{"message":{"role":"assistant","content":"Hello"}}]})"}});
        program.store
            ->edit_config([&](settings::AppConfig& config) {
                for (const char* id : {"a", "b"}) {
                    config.providers.push_back(
                        settings::new_provider(id, "custom", upstream.url("/v1"), "own-key", "m"));
                    config.providers.back().id = id;
                }
            })
            .value();
    }
    template <class Input>
    static Input read(std::string_view text) {
        return core::from_value<Input>(core::parsed(text)).value();
    }
    void chat(std::string_view model) {
        const auto answer = net::ask(program.port(), "POST", "/v1/chat/completions",
                                     {{"content-type", "application/json"}},
                                     R"({"messages":[],"model":")" + std::string(model) + "\"}");
        EXPECT_EQ(answer.status(), 200);
    }

    net::ScriptedUpstream upstream;
    TestProgram program;
    AppRuntime& runtime = *program.runtime;
};

}  // namespace

TEST_F(Routing, EditsCountWithTheNextRequest) {
    const auto pool = save_api_key_pool(
        runtime,
        read<SaveApiKeyPoolInput>(
            R"({"spec":{"name":"keys","providerId":"b","keys":[{"key":"pool-key-one"}]}})"));
    ASSERT_TRUE(pool);
    const auto box = save_strategy_box(
        runtime,
        read<SaveStrategyBoxInput>(
            R"({"spec":{"name":"box","publicModelId":"fast","members":[{"providerId":"b","modelName":"m2"}]}})"));
    ASSERT_TRUE(box);
    const auto rule = save_request_rule(
        runtime, read<SaveRequestRuleInput>(
                     R"({"spec":{"id":"","name":"cold","scope":{"kind":"global"},"enabled":true,)"
                     R"("actions":[{"type":"setBodyField","key":"temperature","value":"0"}]}})"));
    ASSERT_TRUE(rule);
    EXPECT_EQ(get_strategy_box_status(runtime, {box->id}).value()[0].last_latency_ms, std::nullopt);

    chat("fast");
    const auto asked = upstream.requests().at(0);
    EXPECT_EQ(asked.headers.get("authorization"), "Bearer pool-key-one");
    EXPECT_EQ(core::parsed(asked.body).at("model"), json::value("m2"));
    EXPECT_EQ(core::parsed(asked.body).at("temperature"), json::value(0));
    EXPECT_TRUE(get_strategy_box_status(runtime, {box->id}).value()[0].last_latency_ms);
    EXPECT_EQ(list_api_key_pools(runtime)[0].record.keys[0].usage.request_count, 1u);

    ASSERT_TRUE(reset_key_usage(runtime, {pool->id, {}}));
    EXPECT_EQ(list_api_key_pools(runtime)[0].record.keys[0].usage.request_count, 0u);
    ASSERT_TRUE(delete_api_key_pool(runtime, {pool->id}));
    ASSERT_TRUE(delete_strategy_box(runtime, {box->id}));
    ASSERT_TRUE(delete_request_rule(runtime, {rule->id}));
    chat("fast");
    const auto then = upstream.requests().at(1);
    EXPECT_EQ(then.headers.get("authorization"), "Bearer own-key");
    EXPECT_EQ(core::parsed(then.body).at("model"), json::value("m"));
    EXPECT_FALSE(core::parsed(then.body).as_object().contains("temperature"));

    EXPECT_EQ(failure_of(reset_key_usage(runtime, {"x", {}})), "未找到 API Key 池: x");
    EXPECT_EQ(failure_of(delete_api_key_pool(runtime, {"x"})), "未找到 API Key 池: x");
    EXPECT_EQ(failure_of(delete_strategy_box(runtime, {"x"})), "未找到策略盒子: x");
    EXPECT_EQ(failure_of(get_strategy_box_status(runtime, {box->id})),
              "未找到策略盒子: " + box->id);
    EXPECT_EQ(failure_of(delete_request_rule(runtime, {"x"})), "未找到请求改写规则: x");
}

TEST_F(Routing, ABoxOutlivesTheProviderOfAMember) {
    const auto save = [&](policy::StrategyBox box) { return save_strategy_box(runtime, {box}); };
    policy::StrategyBox box;
    box.name = "box";
    box.public_model_id = "fast";
    box.members = {{"a", "m1"}, {"b", "m2"}};
    box = save(box).value();
    ASSERT_TRUE(program.wait(delete_provider(runtime, "a")));

    box.enabled = false;
    const auto switched = save(box);
    ASSERT_TRUE(switched);
    EXPECT_FALSE(switched->enabled);
    ASSERT_EQ(switched->members.size(), 1u);
    EXPECT_EQ(switched->members[0].provider_id, "b");

    box.members = {{"never", "m"}, {"b", "m2"}};
    EXPECT_EQ(failure_of(save(box)), "成员引用了不存在的服务商: never");
    ASSERT_TRUE(program.wait(delete_provider(runtime, "b")));
    EXPECT_EQ(failure_of(save(*switched)), "策略盒子至少需要一个成员");
}

TEST_F(Routing, APresetBringsTheRoutingBack) {
    const auto active = [&] { return program.config()->active_provider_id; };
    ASSERT_EQ(active(), "a");
    const auto preset = save_config_preset(runtime, " mine ").value();
    program.store
        ->edit_config([](settings::AppConfig& config) {
            config.active_provider_id = "b";
            config.failover_enabled = false;
            config.upstream_retry_budget_ms = 7;
        })
        .value();
    ASSERT_TRUE(program.wait(apply_config_preset(runtime, preset.id)));
    EXPECT_EQ(active(), "a");
    EXPECT_TRUE(program.config()->failover_enabled);
    EXPECT_EQ(program.config()->upstream_retry_budget_ms, std::nullopt);
    const auto text = export_config_preset(runtime, preset.id).value();
    ASSERT_TRUE(delete_config_preset(runtime, preset.id));
    EXPECT_EQ(import_config_preset(runtime, text).value().name, "mine");
    EXPECT_EQ(list_config_presets(runtime).value().size(), 4u);
}
