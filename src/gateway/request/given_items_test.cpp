#include "gateway/request/given_items.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::gateway {
namespace {

json::value item(const std::string& id) {
    return {{"id", id}, {"text", std::string(1000, 'x')}};
}

TEST(GivenItems, AreForTheClientThatGotThem) {
    GivenItems items;
    items.keep("key", item("a"));
    EXPECT_EQ(items.find("key", "a"), item("a"));
    EXPECT_EQ(items.find("other", "a"), json::value());
}

TEST(GivenItems, AnItemThatWasNeverAskedForIsForgottenFirst) {
    constexpr std::size_t kRoomForTwo = 3000;
    GivenItems items(kRoomForTwo);
    items.keep("other", item("a"));
    items.keep("key", item("a"));
    items.keep("key", item("b"));
    items.find("key", "a");
    items.keep("key", item("c"));
    EXPECT_EQ(items.find("key", "a"), item("a"));
    EXPECT_EQ(items.find("key", "b"), json::value());
    EXPECT_EQ(items.find("key", "c"), item("c"));
    EXPECT_EQ(items.find("other", "a"), item("a")) << "each client has its own room";
    items.keep("key", {{"id", "long"}, {"text", std::string(kRoomForTwo, 'x')}});
    EXPECT_EQ(items.find("key", "long"), json::value());
    EXPECT_EQ(items.find("key", "a"), item("a")) << "it takes no room from the others";
}

}  // namespace
}  // namespace ravo::gateway
