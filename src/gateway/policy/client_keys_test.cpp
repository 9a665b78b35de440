#include "gateway/policy/client_keys.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "core/by_id.hpp"
#include "core/record_views.hpp"
#include "core/testing.hpp"

namespace ravo::policy {
namespace {

using core::LogCapture;
using core::Result;
using core::TempDir;
using ClientKeysStore = core::SharedStore<ClientKeysFile>;

constexpr auto kMax = std::numeric_limits<std::uint64_t>::max();
const core::UtcTime kNow = *core::parse_time("2026-01-05T09:30:00.125Z");

ClientKey key(std::string id, std::string text) {
    ClientKey key;
    key.id = id;
    key.name = "name of " + id;
    key.key = text;
    return key;
}

std::string text_of(const ClientKeysStore& store, std::string_view id) {
    return store.read([&](const ClientKeysFile& file) {
        const auto* key = core::find_by_id(file.keys, id);
        return key ? key->key : "none";
    });
}

TEST(ClientKeys, FileHoldsEveryFieldInOrder) {
    const TempDir dir;
    ClientKeysStore store(dir.path());
    store.amend([](auto& file) { return ensure_primary(file.keys, " abc "); });
    EXPECT_TRUE(store.amend(
        [](auto& file) { return record_request(file.keys, " abc", "codex", "127.0.0.1", kNow); }));
    ASSERT_TRUE(store.sync());
    EXPECT_EQ(core::read_text(dir / "client-keys.json"), R"({
  "version": 1,
  "keys": [
    {
      "id": "local",
      "name": "默认",
      "key": "abc",
      "enabled": true,
      "primary": true,
      "quota": {
        "requestLimit": null,
        "tokenLimit": null
      },
      "usage": {
        "requestCount": 1,
        "totalTokens": 0,
        "lastUsedAt": "2026-01-05T09:30:00.125+00:00",
        "lastError": null,
        "clients": [
          {
            "label": "codex",
            "ip": "127.0.0.1",
            "requestCount": 1,
            "totalTokens": 0,
            "lastSeenAt": "2026-01-05T09:30:00.125+00:00"
          }
        ]
      }
    }
  ]
})");
    EXPECT_TRUE(
        core::write_json(core::WithMaskedKeys<ClientKey>{store.copy().keys[0]})
            .starts_with(R"({"id":"local","name":"默认","key":"abc","keyMasked":"********",)"
                         R"("enabled":true,"primary":true,"quota":)"));
}

TEST(ClientKeys, OneIncompleteKeyMakesTheFileInvalid) {
    const TempDir dir;
    const LogCapture log;
    core::write_text(dir / "client-keys.json", R"({"keys":[{"key":"a"},{"id":"b"}]})");
    EXPECT_TRUE(ClientKeysStore(dir.path()).copy().keys.empty());
    EXPECT_TRUE(log.has("入站密钥不是合法 JSON，按空表处理 error=missing field `key` path="));
}

TEST(ClientKeys, ThereIsAlwaysAPrimaryKey) {
    std::vector<ClientKey> keys;
    EXPECT_TRUE(ensure_primary(keys, "  "));
    EXPECT_EQ(keys.at(0).key.size(), 40u);
    EXPECT_TRUE(keys[0].key.starts_with("sk-ravo-"));
    EXPECT_FALSE(ensure_primary(keys, ""));

    keys = {key("a", "1"), key("b", "2")};
    keys[0].enabled = false;
    EXPECT_TRUE(ensure_primary(keys, "configured"));
    EXPECT_TRUE(keys[0].enabled && keys[0].primary && !keys[1].primary);
    EXPECT_EQ(keys[0].key, "1");

    keys[0].name = keys[1].name = "本机默认密钥";
    EXPECT_TRUE(ensure_primary(keys, "configured"));
    EXPECT_EQ(keys[0].name, "默认");
    EXPECT_EQ(keys[1].name, "本机默认密钥");
}

TEST(ClientKeys, ThePrimaryKeyFollowsTheConfiguredOne) {
    const TempDir dir;
    ClientKeysStore store(dir.path());
    store.amend([](auto& file) { return ensure_primary(file.keys, "built-in"); });
    ASSERT_TRUE(store.sync());
    EXPECT_TRUE(store.amend([](auto& file) { return ensure_primary(file.keys, "strong"); }));
    EXPECT_EQ(enabled_key_strings(store.copy().keys), std::vector<std::string>{"strong"});
    ASSERT_TRUE(store.sync());
    EXPECT_EQ(text_of(ClientKeysStore(dir.path()), "local"), "strong");

    // The key was changed in the configuration file while no gateway ran.
    ClientKeysStore next_run(dir.path());
    EXPECT_TRUE(next_run.amend([](auto& file) { return ensure_primary(file.keys, "stronger"); }));
    EXPECT_EQ(text_of(next_run, "local"), "stronger");

    // The key was removed from the settings. The primary key gets a new value, but only once.
    EXPECT_TRUE(next_run.amend([](auto& file) { return ensure_primary(file.keys, " "); }));
    EXPECT_EQ(text_of(next_run, "local").size(), 40u);
    EXPECT_FALSE(next_run.amend([](auto& file) { return ensure_primary(file.keys, ""); }));
}

TEST(ClientKeys, ThoseOfTheUserKeepTheirValues) {
    std::vector<ClientKey> keys = {key("a", "alice"), key("b", "bob")};
    for (const char* configured : {"first", "second", ""}) {
        ensure_primary(keys, configured);
        EXPECT_EQ(enabled_key_strings(keys), (std::vector<std::string>{"alice", "bob"}));
    }
    // A key with the value of the gateway key follows the gateway key.
    ensure_primary(keys, "alice");
    ensure_primary(keys, "third");
    EXPECT_EQ(enabled_key_strings(keys), (std::vector<std::string>{"third", "bob"}));
}

TEST(ClientKeys, StoringAKeyAgainKeepsItsPlaceAndUsage) {
    std::vector<ClientKey> keys = {key("k1", "a"), key("k2", "b")};
    record_request(keys, "a", "", "", kNow);
    const ClientKey stored = upsert(keys, key(" k1 ", " new "));
    EXPECT_EQ(stored.key, "new");
    EXPECT_EQ(keys[0].key, "new");
    EXPECT_EQ(keys[0].usage.request_count, 1u);
    EXPECT_EQ(upsert(keys, key("  ", "c")).id.size(), 36u);
    EXPECT_EQ(keys.size(), 3u);
}

TEST(ClientKeys, CountsPerKeyAndPerClient) {
    std::vector<ClientKey> keys = {key("k1", " a "), key("k2", "b")};
    keys[0].enabled = false;
    EXPECT_FALSE(record_request(keys, "unknown", "x", "", kNow));
    for (int i = 0; i < 33; ++i)
        EXPECT_TRUE(
            record_request(keys, "a", "agent", std::to_string(i), kNow + std::chrono::seconds(i)));
    EXPECT_TRUE(record_tokens(keys, "a", "agent", "5", kMax, kNow + std::chrono::minutes(1)));
    EXPECT_TRUE(record_tokens(keys, "a", "agent", "5", 7, kNow + std::chrono::minutes(1)));
    const ClientKeyUsage& usage = keys[0].usage;
    EXPECT_EQ(usage.request_count, 33u);
    EXPECT_EQ(usage.total_tokens, kMax);
    ASSERT_EQ(usage.clients.size(), 32u);
    EXPECT_EQ(usage.clients[0].ip, "5");
    EXPECT_EQ(usage.clients[0].total_tokens, kMax);
    EXPECT_EQ(usage.clients.back().ip, "1") << "the one not seen for longest is gone";
    EXPECT_EQ(enabled_key_strings(keys), std::vector<std::string>{"b"});
}

Result<void> add_key(ClientKeysStore& store, ClientKey added) {
    return store.edit([&](ClientKeysFile& file) -> Result<void> {
        upsert(file.keys, added);
        return {};
    });
}

// Applies `change` to the key with this id.
template <class Change>
Result<void> change_key(ClientKeysStore& store, std::string id, Change change) {
    return store.edit([&](ClientKeysFile& file) -> Result<void> {
        change(*core::find_by_id(file.keys, id));
        return {};
    });
}

TEST(ClientKeys, AfterAResetByAnotherProgramOnlyUnsavedUsageCounts) {
    const TempDir dir;
    ClientKeysStore gateway(dir.path());
    ASSERT_TRUE(add_key(gateway, key("k", "k")));
    const auto use = [&](ClientKeysStore& store) {
        store.amend([](auto& file) { return record_request(file.keys, "k", "a", "", kNow); });
    };
    use(gateway);
    use(gateway);
    ASSERT_TRUE(gateway.sync());
    use(gateway);
    ClientKeysStore window(dir.path());
    ASSERT_TRUE(change_key(window, "k", [](ClientKey& key) { key.usage = {}; }));
    ASSERT_TRUE(gateway.sync());
    ASSERT_TRUE(window.sync());
    EXPECT_EQ(window.copy().keys[0].usage.request_count, 1u);
}

// Two programs use one file. Each counts requests in several threads, while both create, rename,
// replace, reset and delete keys.
TEST(ClientKeys, EditsAndCountsNeverUndoEachOther) {
    constexpr int kRequests = 1000, kRounds = 9;
    const TempDir dir;
    ClientKeysStore gateway(dir.path());
    ASSERT_TRUE(add_key(gateway, key("steady", "steady")));
    ASSERT_TRUE(add_key(gateway, key("reset", "reset")));
    ClientKeysStore window(dir.path());

    const auto use_keys = [](ClientKeysStore& store, std::string client) {
        for (int i = 0; i < kRequests; ++i) {
            store.amend([=](auto& file) {
                record_request(file.keys, "reset", client, "", kNow);
                return record_request(file.keys, "steady", client, "", kNow) &&
                       record_tokens(file.keys, "steady", client, "", 3, kNow);
            });
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
    };
    const auto edit_keys = [](ClientKeysStore& store, std::string who) {
        for (int i = 0; i < kRounds; ++i) {
            const std::string id = who + std::to_string(i);
            EXPECT_TRUE(add_key(store, key(id, id)));
            EXPECT_TRUE(change_key(store, id, [](ClientKey& key) { key.key += " changed"; }));
            EXPECT_TRUE(change_key(store, "steady", [&](ClientKey& key) { key.name += "."; }));
            EXPECT_TRUE(change_key(store, "reset", [](ClientKey& key) { key.usage = {}; }));
            if (i % 2 == 0) continue;
            EXPECT_TRUE(store.edit([&](ClientKeysFile& file) -> Result<void> {
                EXPECT_TRUE(core::remove_by_id(file.keys, id));
                return {};
            }));
        }
    };
    {
        std::vector<std::jthread> threads;
        for (ClientKeysStore* store : {&gateway, &window}) {
            const std::string who = store == &gateway ? "gateway" : "window";
            threads.emplace_back([=] { edit_keys(*store, who); });
            threads.emplace_back([=] { use_keys(*store, who + "'s first"); });
            threads.emplace_back([=] { use_keys(*store, who + "'s second"); });
            threads.emplace_back([=](std::stop_token) {
                for (int i = 0; i < kRounds; ++i) EXPECT_TRUE(store->sync());
            });
        }
    }
    ASSERT_TRUE(gateway.sync());
    ASSERT_TRUE(window.sync());
    ASSERT_TRUE(gateway.sync());

    const auto keys = gateway.copy().keys;
    EXPECT_EQ(core::write_json(gateway.copy()), core::write_json(window.copy()));
    EXPECT_EQ(keys.size(), 2u + 2 * (kRounds + 1) / 2);
    for (const auto& key : keys) {
        const bool created = key.id != "steady" && key.id != "reset";
        EXPECT_EQ(key.key, created ? key.id + " changed" : key.id);
    }
    const ClientKey& steady = *core::find_by_id(keys, "steady");
    EXPECT_EQ(steady.name, "name of steady" + std::string(2 * kRounds, '.'));
    EXPECT_EQ(steady.usage.request_count, 4u * kRequests);
    EXPECT_EQ(steady.usage.total_tokens, 3u * 4 * kRequests);
    ASSERT_EQ(steady.usage.clients.size(), 4u);
    for (const auto& client : steady.usage.clients)
        EXPECT_EQ(client.request_count, unsigned(kRequests)) << client.label;
}

}  // namespace
}  // namespace ravo::policy
