#include "core/by_id.hpp"

#include <gtest/gtest.h>

namespace ravo::core {
namespace {

struct Entry {
    std::string id;
};

TEST(ById, MissingAndRepeatedIdsAreCompleted) {
    std::vector<Entry> entries = {{""}, {" a "}, {"#1"}, {"a"}, {" "}};
    complete_ids(entries);
    std::string ids;
    for (const auto& entry : entries) ids += entry.id + " ";
    EXPECT_EQ(ids, "#2 a #1 #3 #4 ");
    complete_ids(entries);
    EXPECT_EQ(entries[0].id, "#2");
}

}  // namespace
}  // namespace ravo::core
