// Strategy boxes: groups of models that clients see as one.
//
// A request for a box's public model id goes to the box's members, in the order of
// member_order.hpp. The boxes are kept in a core::SharedStore<StrategyBoxFile>, and the functions
// here work on its list.
#pragma once

#include <string>
#include <vector>

#include "core/shared_store.hpp"
#include "settings/provider.hpp"

namespace ravo::policy {

enum class StrategyMode {
    Priority,       // the smallest priority first
    Weighted,       // at random; members with a higher weight come first more often
    RoundRobin,     // in their order, but each request starts one member later
    SpeedThreshold  // the fastest first, slow and resting members last
};
constexpr auto spellings(StrategyMode) {
    using M = StrategyMode;
    using core::Spelling;
    return std::array{Spelling{"priority", M::Priority}, Spelling{"weighted", M::Weighted},
                      Spelling{"round_robin", M::RoundRobin},
                      Spelling{"speed_threshold", M::SpeedThreshold}};
}

struct StrategyMember {
    std::string provider_id;
    std::string model_name;
    std::uint32_t weight = 1;
    std::uint32_t priority = 1;  // the smallest comes first

    static constexpr std::string_view record_name = "StrategyMember";
    static constexpr auto fields = core::Fields{
        core::required("providerId", &StrategyMember::provider_id),
        core::required("modelName", &StrategyMember::model_name),
        core::defaulted("weight", &StrategyMember::weight),
        core::defaulted("priority", &StrategyMember::priority),
    };
};

struct StrategyBox {
    std::string id;
    std::string name;
    std::string public_model_id;
    std::vector<StrategyMember> members;
    StrategyMode mode = StrategyMode::Priority;
    std::optional<std::uint64_t> speed_threshold_ms;
    std::optional<std::uint64_t> cooldown_ms;  // how long a member rests after a failure
    bool enabled = true;

    static constexpr std::string_view record_name = "StrategyBox";
    static constexpr auto fields = core::Fields{
        core::defaulted("id", &StrategyBox::id),
        core::required("name", &StrategyBox::name),
        core::required("publicModelId", &StrategyBox::public_model_id),
        core::defaulted("members", &StrategyBox::members),
        core::defaulted("mode", &StrategyBox::mode),
        core::defaulted("speedThresholdMs", &StrategyBox::speed_threshold_ms),
        core::defaulted("cooldownMs", &StrategyBox::cooldown_ms),
        core::defaulted("enabled", &StrategyBox::enabled),
    };
};

struct StrategyBoxFile {
    core::StoreVersion version;
    std::vector<StrategyBox> boxes;

    void complete();

    static constexpr std::string_view file_name = "strategy-boxes.json";
    static constexpr core::StoreTexts texts{"读取策略盒子失败，按空表处理",
                                            "策略盒子不是合法 JSON，按空表处理"};
    static constexpr std::string_view record_name = "StrategyBoxFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &StrategyBoxFile::version),
        core::defaulted("boxes", &StrategyBoxFile::boxes),
    };
};

// Checks whether a box may be stored. Call this before upsert, with the box exactly as a page sent
// it.
core::Result<void> validate(const StrategyBox& box, const std::vector<StrategyBox>& boxes,
                            const std::vector<settings::ProviderConfig>& providers);

// Replaces the box with the same id, or adds a new one. Returns the stored box.
StrategyBox upsert(std::vector<StrategyBox>& boxes, StrategyBox box);

}  // namespace ravo::policy
