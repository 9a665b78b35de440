// Request rules, as the user manages them.
#pragma once

#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "gateway/policy/request_rules.hpp"

namespace ravo::app {

struct SaveRequestRuleInput {
    policy::RequestRule spec;

    static constexpr std::string_view record_name = "SaveRequestRuleInput";
    static constexpr auto fields =
        core::Fields{core::required("spec", &SaveRequestRuleInput::spec)};
};

struct DeleteRequestRuleInput {
    std::string rule_id;

    static constexpr std::string_view record_name = "DeleteRequestRuleInput";
    static constexpr auto fields =
        core::Fields{core::required("rule_id", &DeleteRequestRuleInput::rule_id)};
};

std::vector<policy::RequestRule> list_request_rules(AppRuntime& runtime);
core::Result<policy::RequestRule> save_request_rule(AppRuntime& runtime,
                                                    SaveRequestRuleInput input);
// A built-in rule is only switched off.
core::Result<void> delete_request_rule(AppRuntime& runtime, DeleteRequestRuleInput input);

}  // namespace ravo::app
