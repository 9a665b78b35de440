#include "settings/probe_cache.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"

using namespace ravo;
using namespace ravo::settings;
using namespace std::chrono_literals;

namespace {

class ProbeCacheTest : public testing::Test {
protected:
    // Returns a file with one result of this category, stored now.
    std::string file(std::string_view category, std::string_view more = "") {
        return core::replace_all(
            R"({"version":1,"entries":{")" + route.model + R"(":{"available":true,"chatOnly":true,
                "category":"CATEGORY","fingerprint":")" +
                route.key() + R"(","atMs":)" +
                std::to_string(core::unix_milliseconds(clock.utc())) + std::string(more) + "}}}",
            "CATEGORY", category);
    }
    std::vector<FreeModelProbe> probes(const std::string& text, std::chrono::milliseconds later) {
        core::write_text(dir / "experimental-free-probe-cache.json", text);
        return list_cached_probes(dir.path(), routes, clock.utc() + later);
    }

    const core::TempDir dir{core::memory_folder()};
    const FreeRoutes routes{core::Environment{}};
    const FreeRoute route = routes.all()[1];
    const core::FakeClock clock;
};

}  // namespace

TEST_F(ProbeCacheTest, VerdictsCountUntilTheyAreTooOldForTheirKind) {
    const struct {
        const char* category;
        std::chrono::milliseconds lifetime;
    } cases[] = {{"ok", 6h}, {"chat_only", 6h}, {"transient", 10min}, {"reject", 1h}};
    for (const auto& c : cases) {
        const auto fresh = probes(file(c.category), c.lifetime - 1ms);
        ASSERT_EQ(fresh.size(), 1u) << c.category;
        EXPECT_EQ(fresh[0].name, route.model);
        EXPECT_TRUE(fresh[0].chat_only);
        EXPECT_EQ(fresh[0].source, ProbeSource::Cache);
        EXPECT_TRUE(probes(file(c.category), c.lifetime).empty()) << c.category;
    }
    EXPECT_EQ(probes(file("ok"), -24h).size(), 1u) << "the clock was set back";
}

TEST_F(ProbeCacheTest, OtherFilesHoldNoVerdicts) {
    EXPECT_TRUE(list_cached_probes(dir.path(), routes, clock.utc()).empty());
    EXPECT_EQ(probes(file("ok", R"(,"latencyMs":null,"new":1)"), 0ms).size(), 1u);
    const std::string good = file("ok");
    const std::string unusable[] = {
        good + "x",
        file("new_category"),
        file("ok", R"(,"atMs":1)"),
        core::replace_all(good, R"("version":1)", R"("version":2)"),
        core::replace_all(good, "\"atMs\"", "\"at\""),
        core::replace_all(good, route.base_url, "https://elsewhere.example"),
    };
    for (const auto& text : unusable) EXPECT_TRUE(probes(text, 0ms).empty()) << text;
}

TEST_F(ProbeCacheTest, KeepsTheLatestVerdictOnEachRoute) {
    const auto folder = dir / "new";
    FreeModelProbe found;
    found.name = routes.all()[2].model;
    found.available = true;
    found.category = ProbeCategory::Ok;
    found.latency_ms = 7;
    remember_probes(folder, routes, {found}, clock.utc());
    found.latency_ms = 8;
    remember_probes(folder, routes, {found}, clock.utc());
    const auto known = list_cached_probes(folder, routes, clock.utc());
    ASSERT_EQ(known.size(), 1u);
    EXPECT_EQ(known[0].latency_ms, 8u);

    core::write_text(dir / "experimental-free-probe-cache.json",
                     core::replace_all(file("ok"), route.model + "\":{", "of an old version\":{"));
    remember_probes(dir.path(), routes, {found}, clock.utc());
    EXPECT_EQ(load_probe_cache(dir.path()).size(), 1u);
}
