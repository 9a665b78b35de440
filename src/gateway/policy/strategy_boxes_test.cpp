#include "gateway/policy/strategy_boxes.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

StrategyBox box(std::string id, std::string public_id) {
    StrategyBox box;
    box.id = id;
    box.name = "box " + id;
    box.public_model_id = public_id;
    box.members = {{"p1", "m"}, {"p1", "M"}};
    return box;
}

TEST(StrategyBoxes, MissingFieldsHaveDefaultsAndAreWritten) {
    const core::TempDir dir;
    core::write_text(dir / "strategy-boxes.json",
                     R"({"version":2,"boxes":[{"name":"n","publicModelId":"x",
                         "members":[{"providerId":"p","modelName":"m"}]}]})");
    core::SharedStore<StrategyBoxFile> store(dir.path());
    EXPECT_EQ(core::write_json(store.copy()),
              R"({"version":1,"boxes":[{"id":"#1","name":"n","publicModelId":"x","members":)"
              R"([{"providerId":"p","modelName":"m","weight":1,"priority":1}],"mode":"priority",)"
              R"("speedThresholdMs":null,"cooldownMs":null,"enabled":true}]})");
}

TEST(StrategyBoxes, RefusesWhatCannotBeServed) {
    settings::ProviderConfig provider;
    provider.id = "p1";
    provider.name = "Fast one";
    provider.model_alias = " fast ";
    provider.enabled = false;
    const StrategyBox good = box("1", "mix");
    EXPECT_TRUE(validate(good, {}, {provider}));

    const struct {
        void (*spoil)(StrategyBox&);
        const char* message;
    } cases[] = {
        {[](StrategyBox& b) { b.name = b.public_model_id = " "; }, "策略盒子名称不能为空"},
        {[](StrategyBox& b) { b.public_model_id = " "; }, "对外模型 ID 不能为空"},
        {[](StrategyBox& b) { b.public_model_id = " kotai "; },
         "对外模型 ID 不能使用保留名称 kotai"},
        {[](StrategyBox& b) { b.public_model_id = "KOTAI"; }, "accepted"},
        {[](StrategyBox& b) { b.public_model_id = "fast"; },
         "对外模型 ID 与服务商「Fast one」冲突（fast）"},
        {[](StrategyBox& b) { b.members.clear(); }, "策略盒子至少需要一个成员"},
        {[](StrategyBox& b) { b.members[1].provider_id = "p2"; }, "成员引用了不存在的服务商: p2"},
        {[](StrategyBox& b) { b.mode = StrategyMode::SpeedThreshold; },
         "speed_threshold 模式必须设置大于 0 的延迟阈值"},
        {[](StrategyBox& b) {
             b.mode = StrategyMode::Weighted;
             b.members[0].weight = 0;
         },
         "accepted"},
        {[](StrategyBox& b) {
             b.mode = StrategyMode::Weighted;
             b.members[0].weight = b.members[1].weight = 0;
         },
         "weighted 模式的总权重必须大于 0"},
        {[](StrategyBox& b) { b.members[1].model_name = "m"; }, "同一策略盒子内成员重复: p1 / m"},
    };
    for (const auto& c : cases) {
        StrategyBox changed = good;
        c.spoil(changed);
        const auto result = validate(changed, {}, {provider});
        EXPECT_EQ(result ? "accepted" : result.error().message, c.message);
    }
}

TEST(StrategyBoxes, NoTwoBoxesShareAPublicModel) {
    settings::ProviderConfig provider;
    provider.id = "p1";
    std::vector<StrategyBox> boxes = {box("1", "a")};
    EXPECT_TRUE(validate(box("1", "a"), boxes, {provider}));
    EXPECT_EQ(validate(box("", " a "), boxes, {provider}).error().message,
              "对外模型 ID 已被策略盒子「box 1」占用（a）");
    const StrategyBox stored = upsert(boxes, box(" ", " b "));
    EXPECT_EQ(stored.public_model_id, "b");
    EXPECT_EQ(stored.id.size(), 36u);
    upsert(boxes, box(" 1 ", "new"));
    ASSERT_EQ(boxes.size(), 2u);
    EXPECT_EQ(boxes[0].public_model_id, "new");
}

}  // namespace
}  // namespace ravo::policy
