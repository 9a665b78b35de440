#include "gateway/policy/key_pools.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using core::LogCapture;
using core::TempDir;
using KeyPoolsStore = core::SharedStore<ApiKeyPoolsFile>;

constexpr auto kHighestCount = std::numeric_limits<std::uint64_t>::max();

ApiKeyEntry entry(std::string id, std::string key, std::uint64_t requests = 0) {
    ApiKeyEntry entry;
    entry.id = id;
    entry.key = key;
    entry.usage.request_count = requests;
    return entry;
}

ApiKeyPool pool(std::string id, std::string provider, std::vector<ApiKeyEntry> keys) {
    return {id, "pool " + id, provider, KeySelection::RoundRobin, keys};
}

TEST(KeyPools, FilesWrittenByHandAreReadAndCompleted) {
    const TempDir dir;
    core::write_text(dir / "api-key-pools.json",
                     R"({"pools":[{"name":"n","providerId":"p","keys":[
                         {"key":"a","quota":{"tokenLimit":5}},{"key":"b"}]}],"note":"by hand"})");
    KeyPoolsStore store(dir.path());
    for (int i = 0; i < 2; ++i)
        store.amend([](auto& file) { return record_request(file.pools, "p", "b"); });
    store.amend([](auto& file) { return record_error(file.pools, "p", "a", "refused"); });
    ASSERT_TRUE(store.sync());
    const std::string text = core::read_text(dir / "api-key-pools.json");
    EXPECT_EQ(
        core::write_compact(core::parsed(text)),
        R"({"version":1,"pools":[{"id":"#1","name":"n","providerId":"p",)"
        R"("selection":"roundRobin","keys":[{"id":"#1","key":"a","enabled":true,)"
        R"("usage":{"requestCount":0,"totalTokens":0,"lastError":"refused"},)"
        R"("quota":{"requestLimit":null,"tokenLimit":5}},{"id":"#2","key":"b","enabled":true,)"
        R"("usage":{"requestCount":2,"totalTokens":0,"lastError":null},"quota":null}]}]})");
}

TEST(KeyPools, OneWrongPoolMakesTheFileInvalid) {
    const char* const pools[] = {R"({"name":"n"})", R"({"name":"n","providerId":"p","keys":[{}]})",
                                 R"({"name":"n","providerId":"p","selection":"round_robin"})"};
    for (const std::string pool : pools) {
        const TempDir dir;
        const LogCapture log;
        core::write_text(dir / "api-key-pools.json",
                         R"({"pools":[{"name":"a","providerId":"p"},)" + pool + "]}");
        EXPECT_TRUE(KeyPoolsStore(dir.path()).copy().pools.empty()) << pool;
        EXPECT_TRUE(log.has("API Key 池不是合法 JSON，按空表处理")) << pool;
    }
}

TEST(KeyPools, RefusesWhatCannotBeStored) {
    const std::vector<ApiKeyPool> stored = {pool("1", "p", {})};
    ApiKeyPool good = pool("2", "p", {entry("", "a"), entry("", "b")});
    EXPECT_TRUE(validate(good, stored));
    const struct {
        void (*spoil)(ApiKeyPool&);
        const char* message;
    } cases[] = {
        {[](ApiKeyPool& p) { p.name = " "; }, "池名称不能为空"},
        {[](ApiKeyPool& p) { p.provider_id = " "; }, "API Key 池必须绑定一个 provider"},
        {[](ApiKeyPool& p) { p.keys.clear(); }, "API Key 池至少需要一个 key"},
        {[](ApiKeyPool& p) { p.keys[1].key = " "; }, "第 2 个 key 不能为空"},
        {[](ApiKeyPool& p) { p.name = " pool 1 "; }, "池名称已存在: pool 1"},
    };
    for (const auto& c : cases) {
        ApiKeyPool bad = good;
        c.spoil(bad);
        const auto result = validate(bad, stored);
        EXPECT_EQ(result ? "accepted" : result.error().message, c.message);
    }
    good.id = "1";
    good.name = "pool 1";
    EXPECT_TRUE(validate(good, stored));
}

TEST(KeyPools, StoringAPoolAgainKeepsUsageAndLimits) {
    std::vector<ApiKeyPool> pools = {pool("1", "p", {entry("a", "x", 7), entry("b", "y", 8)})};
    pools[0].keys[0].quota = KeyQuota{10, {}};
    ApiKeyPool edited =
        pool(" 1 ", " p ", {entry("b", "y"), entry(" a ", " new "), entry("", "z")});
    edited.keys[0].quota = KeyQuota();
    const ApiKeyPool stored = upsert(pools, edited);
    ASSERT_EQ(pools.size(), 1u);
    EXPECT_EQ(core::write_json(pools[0]), core::write_json(stored));
    EXPECT_EQ(stored.provider_id, "p");
    EXPECT_EQ(stored.keys[0].usage.request_count, 8u);
    EXPECT_TRUE(stored.keys[0].quota) << "limits that are given as none stay so";
    EXPECT_EQ(stored.keys[1].key, "new");
    EXPECT_EQ(stored.keys[1].usage.request_count, 7u);
    EXPECT_EQ(stored.keys[1].quota->request_limit, 10u);
    EXPECT_EQ(stored.keys[2].id.size(), 36u);

    reset_usage(pools[0], "unknown");
    EXPECT_EQ(pools[0].keys[0].usage.request_count, 8u);
    reset_usage(pools[0], "b");
    EXPECT_EQ(pools[0].keys[0].usage, KeyUsage());
    EXPECT_EQ(pools[0].keys[1].usage.request_count, 7u);
    reset_usage(pools[0], std::nullopt);
    EXPECT_EQ(pools[0].keys[1].usage, KeyUsage());
}

TEST(KeyPools, KeysTakeTurns) {
    ApiKeyPool xyz =
        pool("1", "p", {entry("", "X"), entry("", "Y"), entry("", " "), entry("", "Z")});
    KeyCursors cursors;
    const auto draw = [&](int times) {
        std::string drawn;
        while (times-- > 0) drawn += select_entry(xyz, cursors)->key;
        return drawn;
    };
    EXPECT_EQ(draw(4), "XYZX");
    xyz.keys[1].enabled = false;
    EXPECT_EQ(draw(2), "XZ");

    xyz.selection = KeySelection::LeastUsed;
    xyz.keys = {entry("", "A", 5), entry("", "B", 3), entry("", "C", 3)};
    EXPECT_EQ(draw(2), "BB");
    xyz.keys = {entry("", "")};
    EXPECT_EQ(select_entry(xyz, cursors), nullptr);
}

TEST(KeyPools, CountsForTheFirstPoolOfAProvider) {
    std::vector<ApiKeyPool> pools = {pool("0", "other", {entry("", "a")}),
                                     pool("1", "p", {entry("", " a ", kHighestCount)}),
                                     pool("2", "p", {entry("", "a"), entry("", "b")})};
    pools[1].keys[0].enabled = false;
    EXPECT_TRUE(record_request(pools, "p", "a"));
    EXPECT_TRUE(record_tokens(pools, "p", "a ", 5));
    EXPECT_FALSE(record_tokens(pools, "p", "b", 5));
    EXPECT_FALSE(record_request(pools, "none", "a"));
    const KeyUsage& usage = pools[1].keys[0].usage;
    EXPECT_EQ(usage.request_count, kHighestCount);
    EXPECT_EQ(usage.total_tokens, 5u);

    std::string long_text;
    for (int i = 0; i < 301; ++i) long_text += "错";
    EXPECT_TRUE(record_error(pools, "p", "a", " " + long_text));
    EXPECT_EQ(usage.last_error, long_text.substr(0, 900));
    EXPECT_TRUE(record_error(pools, "p", "a", "  "));
    EXPECT_EQ(usage.last_error, "");
    EXPECT_TRUE(record_tokens(pools, "p", "a", 5));
    EXPECT_EQ(usage.last_error, std::nullopt);
}

TEST(KeyPools, UsageSurvivesTheEditsOfAnotherProgram) {
    const TempDir dir;
    KeyPoolsStore gateway(dir.path());
    const auto store_pool = [](KeyPoolsStore& store, const ApiKeyPool& edited) {
        return store.edit([&](ApiKeyPoolsFile& file) -> core::Result<ApiKeyPool> {
            return upsert(file.pools, edited);
        });
    };
    ASSERT_TRUE(store_pool(gateway, pool("1", "p", {entry("a", "x"), entry("b", "y")})));
    KeyPoolsStore window(dir.path());
    for (int i = 0; i < 3; ++i)
        for (KeyPoolsStore* store : {&gateway, &window})
            store->amend([](auto& file) {
                return record_tokens(file.pools, "p", "x", 10) &&
                       record_request(file.pools, "p", "y");
            });
    // One key is moved, one is deleted, and a new one is added.
    ASSERT_TRUE(store_pool(window, pool("1", "p", {entry("c", "z"), entry("a", "x")})));
    ASSERT_TRUE(gateway.sync());
    const auto keys = gateway.copy().pools.at(0).keys;
    ASSERT_EQ(keys.size(), 2u);
    EXPECT_EQ(keys[0].usage, KeyUsage());
    EXPECT_EQ(keys[1].usage.total_tokens, 60u);
}

}  // namespace
}  // namespace ravo::policy
