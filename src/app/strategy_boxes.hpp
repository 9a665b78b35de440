// Strategy boxes, as the user manages them.
#pragma once

#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "gateway/policy/member_order.hpp"

namespace ravo::app {

struct SaveStrategyBoxInput {
    policy::StrategyBox spec;

    static constexpr std::string_view record_name = "SaveStrategyBoxInput";
    static constexpr auto fields =
        core::Fields{core::required("spec", &SaveStrategyBoxInput::spec)};
};

struct StrategyBoxIdInput {
    std::string box_id;

    static constexpr std::string_view record_name = "StrategyBoxIdInput";
    static constexpr auto fields =
        core::Fields{core::required("box_id", &StrategyBoxIdInput::box_id)};
};

std::vector<policy::StrategyBox> list_strategy_boxes(AppRuntime& runtime);
// Also removes members whose provider was deleted after the box was stored.
core::Result<policy::StrategyBox> save_strategy_box(AppRuntime& runtime,
                                                    SaveStrategyBoxInput input);
core::Result<void> delete_strategy_box(AppRuntime& runtime, StrategyBoxIdInput input);
// Returns how the members are doing. Only the attempts of this program's gateway count.
core::Result<std::vector<policy::StrategyMemberStatus>> get_strategy_box_status(
    AppRuntime& runtime, StrategyBoxIdInput input);

}  // namespace ravo::app
