// Tests boxes, key pools and rules, in files that a user wrote, and while they are edited during
// traffic.
#include <gmock/gmock.h>

#include "core/by_id.hpp"
#include "gateway/testing.hpp"

namespace ravo::gateway {
namespace {

using namespace std::chrono_literals;
using core::as_text;
using core::find;
using core::parsed;
using net::Answer;
using testing::HasSubstr;
using Texts = std::vector<std::string>;

class Routing : public TwoProviders {};

TEST_F(Routing, FilesWrittenByHandShapeEveryRequest) {
    const auto write = [&](const char* name, std::string_view text) {
        core::write_text(gateway.paths.config_dir / name, text);
    };
    write("strategy-boxes.json", R"({"boxes":[{"name":"Both","publicModelId":"both",
        "mode":"round_robin","members":[{"providerId":"a","modelName":"one"},
                                        {"providerId":"b","modelName":"two"}]}]})");
    write("api-key-pools.json", R"({"pools":[{"name":"Keys","providerId":"b",
        "keys":[{"key":"k1"},{"key":"k2"}]}]})");
    write("request-rules.json", R"({"rules":[{"id":"r","name":"Mark","enabled":true,
        "scope":{"kind":"global"},"actions":[{"type":"setHeader","key":"x-mark","value":"1"},
        {"type":"setBodyField","key":"seed","value":"7"}]}]})");
    gateway.state->flush_usage();

    EXPECT_THAT(gateway.get("/v1/models").body, HasSubstr(R"("id":"both")"));
    const char* paths[] = {"/v1/chat/completions", "/v1/messages", "/v1/responses"};
    for (int i = 0; i < 12; ++i)
        EXPECT_THAT(
            gateway.post(paths[i / 4], R"({"model":"both","messages":[],"input":"hi"})").body,
            HasSubstr("Hello"));
    Texts keys;
    for (const auto* upstream : {&first, &second})
        for (const auto& request : upstream->requests()) {
            const auto body = parsed(request.body);
            EXPECT_EQ(as_text(find(&body, "model")), upstream == &first ? "one" : "two");
            EXPECT_EQ(core::as_count(find(&body, "seed")), 7u);
            EXPECT_EQ(request.headers.get("x-mark"), "1");
            if (upstream == &second)
                keys.emplace_back(request.headers.get("authorization").substr(7));
        }
    EXPECT_EQ(first.requests().size(), 6u);
    // A key must not miss its turn when another member answers.
    EXPECT_EQ(keys, (Texts{"k1", "k2", "k1", "k2", "k1", "k2"}));
}

TEST_F(Routing, AnEmptyAnswerIsNone) {
    for (const char* path : {"/v1/chat/completions", "/v1/messages", "/v1/responses"})
        for (const char* stream : {"false", "true"})
            for (const auto& empty : {Answer{}, Answer::events({" \n\n"})}) {
                first.answers({empty});
                const std::string request =
                    R"({"model":"m","messages":[],"input":"hi","stream":)" + std::string(stream);
                asked();
                EXPECT_THAT(gateway.post(path, request + "}").body, HasSubstr("Hello")) << path;
                EXPECT_EQ(asked(), Asked(1, 1)) << path;
            }
}

TEST_F(Routing, AStreamWithoutAWordOfTheModelIsNoAnswer) {
    const std::string error = "data: {\"error\":{\"message\":\"busy\"}}\n\n";
    const std::string role =
        "data: {\"choices\":[{\"delta\":{\"role\":\"assistant\",\"content\":\"\"}}]}\n\n";
    policy::StrategyBox box;
    box.id = "box";
    box.public_model_id = "fast";
    box.members = {{"a", "one"}, {"b", "two"}};
    edit(gateway.state->stores->strategy_boxes, [&](auto& file) { file.boxes = {box}; });
    for (const char* path : {"/v1/chat/completions", "/v1/messages", "/v1/responses"})
        for (const auto& useless :
             {Answer::events({error}), Answer::events({role, error, "data: [DONE]\n\n"}),
              Answer::events({role, "data: [DONE]\n\n"})}) {
            first.answers({useless});
            asked();
            EXPECT_THAT(
                gateway.post(path, R"({"model":"fast","messages":[],"input":"hi","stream":true})")
                    .body,
                HasSubstr("Hello"))
                << path;
            EXPECT_EQ(asked(), Asked(1, 1)) << path;
            const auto health = gateway.state->strategy_runtime.write([&](auto& runtime) {
                const auto now = policy::member_statuses(box, runtime, gateway.clock).at(0);
                runtime = {};
                return now;
            });
            EXPECT_EQ(health.consecutive_failures, 1u) << path;
        }
}

// OpenRouter writes an error and a finish reason into the same event.
TEST_F(Routing, AnErrorInAStreamHasAStatusOfItsOwn) {
    gateway.set([](auto& config) { config.failover_enabled = false; });
    first.answers({Answer::events({"data: {\"error\":{\"code\":429,\"message\":\"slow down\"},"
                                   "\"choices\":[{\"delta\":{\"content\":\"\"},"
                                   "\"finish_reason\":\"error\"}]}\n\n"}),
                   {200, kAnswer}});
    EXPECT_THAT(gateway.post("/v1/chat/completions", R"({"messages":[],"stream":true})").body,
                HasSubstr("Hello"));
    EXPECT_EQ(gateway.waits.taken(), Waits{5000});
}

TEST_F(Routing, AnErrorThatIsCalledASuccessIsNoAnswer) {
    const struct {
        const char* answer;
        const char* told;
        Asked asked;
    } cases[] = {
        {R"({"error":{"message":"no credit"}})", "Hello", {1, 1}},
        {R"({"choices":null,"base_resp":{"status_code":8,"status_msg":"busy"}})", "Hello", {1, 1}},
        {R"({"error":{"message":"overloaded","code":502}})", "Hello", {1, 1}},
        {R"({"error":{"message":"no such model","code":400}})", "Hello", {1, 1}},
        {R"({"choices":[]})", "Hello", {1, 1}},
        {"no JSON", "Hello", {1, 1}},
        // The words of a model, cut off.
        {R"({"choices":[{"message":{"content":"Your prompt is too long, so)", "Hello", {1, 1}},
        {R"({"error":{"message":"beyond the maximum context"}})", "beyond the maximum", {1, 0}},
    };
    const auto ask = [&](const char* path, const std::string& stream) {
        const std::string request =
            R"({"model":"m","messages":[],"input":"hi","stream":)" + stream + "}";
        return gateway.post(path, request).body;
    };
    for (const char* path : {"/v1/chat/completions", "/v1/messages", "/v1/responses"})
        for (const char* stream : {"false", "true"})
            for (const auto& c : cases) {
                first.answers({{200, c.answer}});
                EXPECT_THAT(ask(path, stream), HasSubstr(c.told)) << path << c.answer;
                EXPECT_EQ(asked(), c.asked) << path << c.answer;
            }
    first.answers({{200, cases[0].answer}});
    second.answers({{200, cases[0].answer}});
    EXPECT_THAT(ask("/v1/chat/completions", "false"), HasSubstr("上游暂时不可用"));
    EXPECT_EQ(gateway.waits.taken(), std::vector<std::int64_t>{});
}

TEST_F(Routing, AKeyIsUsedFromTheMomentItIsSent) {
    edit(gateway.state->stores->key_pools, [](policy::ApiKeyPoolsFile& file) {
        file.pools = {{"pool", "pool", "a", policy::KeySelection::LeastUsed, {}}};
        for (const char* key : {"k1", "k2", "k3"})
            file.pools[0].keys.push_back({key, key, true, {}, {}});
    });
    first.answers({Answer::silence()});
    Texts keys;
    for (std::size_t asked = 1; asked <= 3; ++asked) {
        auto client = net::Wire::to(gateway.port());
        client.send(post_request("/v1/chat/completions", "{}"));
        ASSERT_TRUE(net::eventually([&] { return first.requests().size() == asked; }));
        keys.emplace_back(first.requests().back().headers.get("authorization").substr(7));
    }
    EXPECT_EQ(keys, (Texts{"k1", "k2", "k3"}));
}

TEST_F(Routing, AMemberThatStopsRestsAndComesBack) {
    policy::StrategyBox box;
    box.id = "box";
    box.public_model_id = "fast";
    box.members = {{"a", "one"}, {"b", "two"}};
    box.mode = policy::StrategyMode::SpeedThreshold;
    box.speed_threshold_ms = 1000;
    box.cooldown_ms = 60'000;
    edit(gateway.state->stores->strategy_boxes, [&](auto& file) { file.boxes = {box}; });
    const auto ask = [&] {
        return gateway.post("/v1/chat/completions", R"({"model":"fast","messages":[]})").body;
    };
    const auto health = [&] {
        return gateway.state->strategy_runtime.read([&](const auto& runtime) {
            return policy::member_statuses(box, runtime, gateway.clock).at(0);
        });
    };
    first.answers({{503, "down"}});
    EXPECT_THAT(ask(), HasSubstr("Hello"));
    EXPECT_EQ(health().consecutive_failures, 1u);
    EXPECT_EQ(health().last_error, "Retryable { retry_after: 2s, reason: Unavailable }");
    EXPECT_EQ(health().cooldown_until, gateway.clock.utc() + 60s);
    EXPECT_THAT(ask(), HasSubstr("Hello"));
    EXPECT_EQ(first.requests().size(), 1u) << "it rests";

    first.answers({{200, kAnswer}});
    second.answers({{503, "down"}});
    gateway.clock.advance(61s);
    EXPECT_THAT(ask(), HasSubstr("Hello"));
    EXPECT_EQ(health().consecutive_failures, 0u);
    EXPECT_EQ(health().last_error, std::nullopt);
}

TEST_F(Routing, AMemberRemembersWhatItsFailureMeant) {
    const std::string unavailable = "Retryable { retry_after: 2s, reason: Unavailable }";
    const Answer down{503, "down"};
    const struct {
        const char* path;
        settings::ProviderProtocol protocol;
        Answer answer;
        std::string error;
    } cases[] = {
        {"/v1/chat/completions", settings::ProviderProtocol::OpenAi, down, unavailable},
        {"/v1/messages", settings::ProviderProtocol::OpenAi, down, unavailable},
        {"/v1/messages", settings::ProviderProtocol::OpenAi, {200, "no JSON"}, unavailable},
        {"/v1/messages", settings::ProviderProtocol::Anthropic, Answer::hang_up(), unavailable},
        // Here the client gets the upstream's own words.
        {"/v1/messages", settings::ProviderProtocol::Anthropic, down, "HTTP 503 down"},
        {"/v1/responses", settings::ProviderProtocol::OpenAi, down, "HTTP 503 down"},
    };
    policy::StrategyBox box;
    box.id = "box";
    box.public_model_id = "fast";
    box.members = {{"a", "one"}};
    edit(gateway.state->stores->strategy_boxes, [&](auto& file) { file.boxes = {box}; });
    for (const auto& c : cases) {
        gateway.set([&](auto& config) {
            config.upstream_retry_budget_ms = 0;
            config.providers[0].protocol = c.protocol;
        });
        first.answers({c.answer});
        gateway.post(c.path, R"({"model":"fast","messages":[],"input":"hi"})");
        const auto health = gateway.state->strategy_runtime.read([&](const auto& runtime) {
            return policy::member_statuses(box, runtime, gateway.clock).at(0);
        });
        EXPECT_EQ(health.last_error, c.error) << c.path;
    }
}

// Eight clients send requests while everything is edited. No count and no edit may be lost.
TEST_F(Routing, EditsAndTrafficDoNotDisturbEachOther) {
    constexpr int kClients = 8, kRequests = 250;
    GatewayState& state = *gateway.state;
    edit(state.stores->client_keys, [](policy::ClientKeysFile& file) {
        for (int i = 0; i < kClients; ++i) {
            policy::ClientKey key;
            key.id = key.key = "client-" + std::to_string(i);
            policy::upsert(file.keys, key);
        }
    });
    edit(state.stores->key_pools, [](policy::ApiKeyPoolsFile& file) {
        file.pools = {{"pool", "pool", "a", {}, {}}};
        for (const char* key : {"k1", "k2", "k3"})
            file.pools[0].keys.push_back({key, key, true, {}, {}});
    });

    const auto port = gateway.port();
    std::atomic<int> answered = 0, running = kClients;
    std::vector<std::thread> threads;
    for (int i = 0; i < kClients; ++i)
        threads.emplace_back([&, i] {
            for (int n = 0; n < kRequests; ++n)
                answered += core::contains(net::ask(port, "POST", "/v1/chat/completions",
                                                    {{"x-api-key", "client-" + std::to_string(i)}},
                                                    R"({"model":"m","messages":[]})")
                                               .body,
                                           "Hello");
            --running;
        });
    int edits = 0;
    for (; running > 0; ++edits) {
        const std::string name = "edit " + std::to_string(edits);
        edit(state.stores->client_keys, [&](policy::ClientKeysFile& file) {
            file.keys[1 + edits % kClients].name = name;
            policy::ClientKey added;
            added.id = added.key = name;
            policy::upsert(file.keys, added);
            if (edits % 2) core::remove_by_id(file.keys, name);
        });
        edit(state.stores->key_pools, [&](policy::ApiKeyPoolsFile& file) {
            file.pools[0].name = name;
            file.pools.push_back({name, name, "b", {}, {}});
            if (edits % 2) core::remove_by_id(file.pools, name);
        });
        edit(state.stores->strategy_boxes, [&](policy::StrategyBoxFile& file) {
            policy::StrategyBox box;
            box.name = box.public_model_id = name;
            policy::upsert(file.boxes, box);
        });
        state.flush_usage();
    }
    for (auto& thread : threads) thread.join();
    state.flush_usage();

    EXPECT_EQ(answered, kClients * kRequests);
    EXPECT_GT(edits, 3);
    const auto keys = core::load_store<policy::ClientKeysFile>(
        gateway.paths.config_dir / "client-keys.json", policy::ClientKeysFile::texts);
    ASSERT_EQ(keys.keys.size(), std::size_t(1 + kClients + (edits + 1) / 2));
    for (int i = 1; i <= kClients; ++i) {
        EXPECT_EQ(keys.keys[i].usage.request_count, std::uint64_t(kRequests));
        EXPECT_EQ(keys.keys[i].usage.total_tokens, std::uint64_t(kRequests * 7));
    }
    const auto pools = core::load_store<policy::ApiKeyPoolsFile>(
        gateway.paths.config_dir / "api-key-pools.json", policy::ApiKeyPoolsFile::texts);
    ASSERT_EQ(pools.pools.size(), std::size_t(1 + (edits + 1) / 2));
    for (const auto& key : pools.pools[0].keys) {
        const auto requests = first.requests();
        const auto seen = std::count_if(requests.begin(), requests.end(), [&](const auto& request) {
            return request.headers.get("authorization") == "Bearer " + key.key;
        });
        EXPECT_EQ(key.usage.request_count, std::uint64_t(seen)) << key.key;
        EXPECT_EQ(key.usage.total_tokens, std::uint64_t(seen * 7)) << key.key;
    }
    EXPECT_EQ(state.stores->strategy_boxes.copy().boxes.size(), std::size_t(edits));
}

}  // namespace
}  // namespace ravo::gateway
