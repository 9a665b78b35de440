#include "gateway/upstream/complete_chat.hpp"

#include <gtest/gtest.h>

namespace ravo::gateway {
namespace {

TEST(CompleteChat, OnlyAsksAgainForACallIfTheUserWantsIt) {
    settings::ProviderConfig usual, patient;
    patient.tool_text_retry_enabled = true;
    patient.tool_text_retry_extra = 2;
    const struct {
        const char* name;
        const settings::ProviderConfig& provider;
        std::optional<std::uint32_t> rule_extra;
        int tries;
    } cases[] = {
        {"not by itself", usual, 5, 1},       {"as the provider says", patient, {}, 3},
        {"as a rule says", patient, 4, 5},    {"at least twice", patient, 0, 2},
        {"at most six times", patient, 9, 6},
    };
    for (const auto& c : cases)
        EXPECT_EQ(tries_for_a_call(c.provider, c.rule_extra), c.tries) << c.name;
}

}  // namespace
}  // namespace ravo::gateway
