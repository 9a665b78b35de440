// Strategy boxes: groups of models that clients see as one.
//
// A request for a box's public model id is served by its members, in the order of member_order.hpp.
// The boxes are kept in a core::SharedStore<StrategyBoxFile>; the functions here work on its list.
#pragma once

#include <string>
#include <vector>

#include "core/shared_store.hpp"
#include "settings/provider.hpp"

namespace ravo::policy {

enum class StrategyMode {
    Priority,       // by ascending priority
    Weighted,       // drawn at random, in proportion to the weights
    RoundRobin,     // in their order, each request starting one further
    SpeedThreshold  // the fastest first; slow and resting ones last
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

// Whether a box may be stored, exactly as a page sent it. Call both before upsert.
core::Result<void> validate(const StrategyBox& box,
                            const std::vector<settings::ProviderConfig>& providers);
core::Result<void> check_public_id_conflict(const std::vector<StrategyBox>& boxes,
                                            const StrategyBox& box);

// Stores a box under its id, or as a new one. A public model id that another box has gets a number.
// Returns what is stored.
StrategyBox upsert(std::vector<StrategyBox>& boxes, StrategyBox box);

}  // namespace ravo::policy
