#include <gmock/gmock.h>

#include "app/model_checks.hpp"
#include "app/model_registry.hpp"
#include "app/testing.hpp"

using namespace ravo;
using namespace ravo::app;
using settings::ProviderStatus;
using testing::ElementsAre, testing::HasSubstr, testing::StartsWith, testing::UnorderedElementsAre;

namespace {

constexpr const char* kReply = R"({"choices":[{"message":{"content":"我在"}}]})";

std::string model_of(const net::ScriptedUpstream::Request& request) {
    return std::string(core::parsed(request.body).at("model").as_string());
}
std::vector<std::string> names(const ModelEntries& entries) {
    std::vector<std::string> names;
    for (const auto& entry : entries) names.push_back(entry.model_name);
    return names;
}

struct Models : testing::Test {
    Models() {
        upstream.answers({{.body = kReply}});
        program.store
            ->edit_config([&](settings::AppConfig& config) {
                config.providers = {
                    settings::new_provider("a", "custom", upstream.url("/v1"), "sk-secret-1", "m")};
                config.providers[0].id = "a";
            })
            .value();
    }
    core::Result<ModelEntries> probe(std::vector<std::string> models) {
        return program.wait(probe_models(runtime, {"a", std::move(models)}));
    }

    net::ScriptedUpstream upstream;
    TestProgram program;
    AppRuntime& runtime = *program.runtime;
};

}  // namespace

TEST_F(Models, ATestIsRememberedWithItsProvider) {
    const auto test = [&] {
        const auto outcome = program.wait(test_provider(runtime, "a")).value();
        const auto provider = program.config()->providers[0];
        EXPECT_EQ(provider.status, outcome.status);
        EXPECT_EQ(provider.last_error, outcome.report.error);
        EXPECT_TRUE(provider.last_checked_at);
        return outcome.status;
    };
    EXPECT_EQ(test(), ProviderStatus::Available);
    upstream.answers({{.status = 401}});
    EXPECT_EQ(test(), ProviderStatus::Unavailable);
    EXPECT_EQ(failure_of(program.wait(test_provider(runtime, "x"))), "模型配置不存在");
}

TEST_F(Models, TheProviderAndItsListOfModelsAgree) {
    upstream.answers({{.status = 401}});
    ASSERT_TRUE(probe({"m", "other"}));
    EXPECT_EQ(program.config()->providers[0].status, ProviderStatus::Unavailable);
    upstream.answers({{.body = kReply}});
    ASSERT_TRUE(program.wait(test_provider(runtime, "a")));
    const auto entries = runtime.stores->model_registry.copy().entries;
    EXPECT_TRUE(policy::find_model(entries, "a", "m")->last_probe->ok);
    EXPECT_FALSE(policy::find_model(entries, "a", "other")->last_probe->ok);
}

TEST_F(Models, ADraftIsTriedAsItStandsInTheForm) {
    ListModelsInput draft{" ", " ", settings::ProviderProtocol::OpenAi, {}, true};
    const auto test = [&](const char* model) {
        const auto report = program.wait(test_provider_draft(runtime, draft, model));
        return report ? report->reply.value_or("") : report.error().message;
    };
    const auto list = [&] { return program.wait(list_provider_models(runtime, draft)); };
    EXPECT_EQ(test(""), "请先填写 API Key");
    EXPECT_EQ(failure_of(list()), "请先填写 API Key");
    draft.api_key = " typed ";
    EXPECT_EQ(test(""), "请先填写 Base URL");
    EXPECT_EQ(failure_of(list()), "请先填写 Base URL");
    draft.base_url = "x.example/v1";
    EXPECT_EQ(failure_of(list()), "Base URL 必须以 http:// 或 https:// 开头");
    draft.base_url = upstream.url("/v1/ ");
    EXPECT_EQ(test(" "), "请先填写 Model Name");
    EXPECT_EQ(test(" n "), "我在");
    EXPECT_EQ(model_of(upstream.requests()[0]), "n");
    EXPECT_EQ(upstream.requests()[0].headers.get("authorization"), "Bearer typed");

    upstream.answers({{.body = R"({"data":[{"id":"y"},{"id":"x"}]})"}});
    EXPECT_THAT(list().value(), ElementsAre("x", "y"));
    draft.vendor_id = "deepseek";
    EXPECT_THAT(list().value(), ElementsAre("x", "y")) << "a relay's key is not for the vendor";
    draft.vendor_id = "baichuan";
    EXPECT_EQ(failure_of(list()), "该服务商需手动填写 Model Name，暂无公开模型列表接口");
}

TEST_F(Models, TheRegistryKeepsWhatTheUserChose) {
    const auto list = [&](const char* id) {
        return program.wait(list_model_registry(runtime, {id}));
    };
    EXPECT_EQ(failure_of(list("x")), "未找到服务商: x");
    upstream.answers({{.body = R"({"data":[{"id":"y"},{"id":"x"},{"id":"y"}]})"}});
    EXPECT_THAT(names(list("a").value()), ElementsAre("x", "y"));
    ASSERT_TRUE(set_model_enabled(runtime, {"a", "y", false}));
    EXPECT_FALSE(list("a").value()[1].enabled);
    upstream.answers({{.status = 500}});
    EXPECT_THAT(failure_of(list("a")), StartsWith("上游服务异常 (HTTP 500)"));
    EXPECT_EQ(runtime.stores->model_registry.copy().entries.size(), 2u);

    upstream.answers({{.body = kReply}});
    const auto tested = program.wait(test_provider_models(runtime, "a")).value();
    ASSERT_EQ(tested.size(), 1u) << "what is switched off is not tested";
    EXPECT_EQ(tested[0].model_name, "x");
    EXPECT_TRUE(tested[0].tokens_per_sec);
    EXPECT_EQ(failure_of(program.wait(test_provider_models(runtime, "x"))), "模型配置不存在");
}

TEST_F(Models, ThreeAreProbedAtATime) {
    std::atomic<int> running = 0, most = 0;
    upstream.answers([&](const net::ScriptedUpstream::Request& request) {
        most = std::max<int>(most, ++running);
        net::eventually([&] { return most == 3; });
        --running;
        return net::Answer{.status = model_of(request) == "c" ? 404 : 200, .body = kReply};
    });
    const auto entries = probe({"e", "c", "a", "e", "d", "b"}).value();
    EXPECT_EQ(most, 3);
    EXPECT_EQ(upstream.requests().size(), 6u);
    EXPECT_THAT(names(entries), ElementsAre("e", "c", "a", "d", "b"));
    EXPECT_TRUE(entries[0].last_probe->ok);
    EXPECT_FALSE(entries[0].last_probe->chat_only);
    EXPECT_THAT(entries[1].last_probe->error.value(), HasSubstr("404"));
    EXPECT_TRUE(probe({}).value().empty());
}

TEST_F(Models, ProbesEndWhenThePageHasGone) {
    upstream.answers({net::Answer::silence()});
    program.wait([](AppRuntime& runtime, net::ScriptedUpstream& upstream) -> net::Task<bool> {
        const net::Job<core::Result<ModelEntries>> probing(
            probe_models(runtime, {"a", {"x", "y", "z", "more"}}));
        while (upstream.requests().size() < 3) co_await net::sleep(std::chrono::milliseconds(1));
        co_return true;
    }(runtime, upstream));
    EXPECT_TRUE(net::eventually([&] {
        return std::ranges::all_of(upstream.requests(), &net::ScriptedUpstream::Request::left);
    }));
    EXPECT_EQ(upstream.requests().size(), 3u);
}
