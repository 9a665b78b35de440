#include "gateway/policy/model_registry.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

std::string ids(const std::vector<ModelEntry>& entries) {
    std::string text;
    for (const auto& entry : entries) text += entry.id + (entry.enabled ? " " : "(off) ");
    return text;
}

TEST(ModelRegistry, RemembersWhatTheUserSwitchedOff) {
    ModelRegistryFile registry;
    merge_entries(registry, "p", {"a", "b", "a"});
    EXPECT_EQ(ids(registry.entries), "p::a p::b ");
    set_enabled(registry.entries, "p", "b", false);
    set_enabled(registry.entries, "q", "x::y", false);
    merge_entries(registry, "p", {"b", "c"});
    EXPECT_EQ(ids(registry.entries), "p::a p::b(off) q::x::y(off) p::c ");
    EXPECT_EQ(ids(entries_for_provider(registry, "p", {"c", "none", "b", "c"})), "p::c p::b(off) ");
}

TEST(ModelRegistry, AProbeWithAnInfiniteSpeedCanBeStored) {
    const core::TempDir dir;
    const core::LogCapture log;
    core::SharedStore<ModelRegistryFile> store(dir.path());
    ModelProbe probe;
    probe.tokens_per_sec = std::numeric_limits<double>::infinity();
    probe.probed_at = *core::parse_time("2026-01-05T09:30:00.5Z");
    ASSERT_TRUE(store.edit([&](ModelRegistryFile& file) -> core::Result<void> {
        file.version = 3;
        apply_probe(file.entries, "p", "a", probe);
        return {};
    }));
    const std::string text = core::read_text(dir / "model-registry.json");
    EXPECT_EQ(core::write_compact(core::parsed(text)),
              R"({"version":3,"entries":[{"id":"p::a","providerId":"p","modelName":"a",)"
              R"("enabled":true,"lastProbe":{"ok":false,"latencyMs":0,"tokensPerSec":0.0,)"
              R"("completionTokens":0,"estimated":false,"probedAt":"2026-01-05T09:30:00.500Z",)"
              R"("error":null,"chatOnly":false}}]})");
    EXPECT_EQ(core::SharedStore<ModelRegistryFile>(dir.path()).copy().entries.size(), 1u);
    EXPECT_TRUE(log.lines().empty());

    core::write_text(dir / "model-registry.json", core::replace_all(text, "probedAt", "probed"));
    EXPECT_TRUE(core::SharedStore<ModelRegistryFile>(dir.path()).copy().entries.empty());
    EXPECT_TRUE(log.has("模型注册表不是合法 JSON，按空表处理 error=missing field `probedAt`"));
}

}  // namespace
}  // namespace ravo::policy
