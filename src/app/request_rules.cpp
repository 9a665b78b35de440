#include "app/request_rules.hpp"

#include "gateway/policy/stores.hpp"

namespace ravo::app {

using core::Result;
using policy::RequestRule, policy::RequestRulesFile;

std::vector<RequestRule> list_request_rules(AppRuntime& runtime) {
    return runtime.stores->request_rules.copy().rules;
}

Result<RequestRule> save_request_rule(AppRuntime& runtime, SaveRequestRuleInput input) {
    return runtime.stores->request_rules.edit([&](RequestRulesFile& file) -> Result<RequestRule> {
        if (auto sound = policy::validate(input.spec, file.rules); !sound) return sound.error();
        return policy::upsert(file.rules, std::move(input.spec));
    });
}

Result<void> delete_request_rule(AppRuntime& runtime, DeleteRequestRuleInput input) {
    return runtime.stores->request_rules.edit(
        [&](RequestRulesFile& file) { return policy::delete_rule(file.rules, input.rule_id); });
}

}  // namespace ravo::app
