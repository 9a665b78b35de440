#include "gateway/policy/strategy_boxes.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/text.hpp"

namespace ravo::policy {

using core::Error;
using core::Result;
using core::trim;

void StrategyBoxFile::complete() {
    core::complete_ids(boxes);
}

Result<void> validate(const StrategyBox& box, const std::vector<StrategyBox>& boxes,
                      const std::vector<settings::ProviderConfig>& providers) {
    const auto public_id = trim(box.public_model_id);
    if (trim(box.name).empty()) return Error{"策略盒子名称不能为空"};
    if (public_id.empty()) return Error{"对外模型 ID 不能为空"};
    if (public_id == settings::kDefaultPublicModel)
        return Error{fmt::format("对外模型 ID 不能使用保留名称 {}", public_id)};
    for (const auto& provider : providers)
        if (settings::public_model_id(provider) == public_id)
            return Error{
                fmt::format("对外模型 ID 与服务商「{}」冲突（{}）", provider.name, public_id)};

    if (box.members.empty()) return Error{"策略盒子至少需要一个成员"};
    for (const auto& member : box.members)
        if (!core::find_by_id(providers, member.provider_id))
            return Error{fmt::format("成员引用了不存在的服务商: {}", member.provider_id)};
    if (box.mode == StrategyMode::SpeedThreshold && box.speed_threshold_ms.value_or(0) == 0)
        return Error{"speed_threshold 模式必须设置大于 0 的延迟阈值"};
    if (box.mode == StrategyMode::Weighted &&
        std::all_of(box.members.begin(), box.members.end(),
                    [](const auto& member) { return member.weight == 0; }))
        return Error{"weighted 模式的总权重必须大于 0"};
    for (auto member = box.members.begin(); member != box.members.end(); ++member)
        if (std::any_of(box.members.begin(), member, [&](const auto& earlier) {
                return earlier.provider_id == member->provider_id &&
                       earlier.model_name == member->model_name;
            }))
            return Error{fmt::format("同一策略盒子内成员重复: {} / {}", member->provider_id,
                                     member->model_name)};
    for (const auto& other : boxes)
        if (other.id != box.id && trim(other.public_model_id) == public_id)
            return Error{
                fmt::format("对外模型 ID 已被策略盒子「{}」占用（{}）", other.name, public_id)};
    return {};
}

StrategyBox upsert(std::vector<StrategyBox>& boxes, StrategyBox box) {
    box.id = core::settled_id(box.id);
    box.name = std::string(trim(box.name));
    box.public_model_id = std::string(trim(box.public_model_id));
    core::put_by_id(boxes, box);
    return box;
}

}  // namespace ravo::policy
