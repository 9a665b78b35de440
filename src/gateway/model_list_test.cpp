#include "gateway/model_list.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"
#include "net/loop.hpp"
#include "net/testing.hpp"

using namespace ravo;
using Models = std::vector<std::string>;

namespace {

struct ModelList : testing::Test {
    core::Result<Models> list(std::string base_url) {
        return loops.run([&] { return gateway::list_openai_models(base_url, "sk-secret-1"); });
    }

    core::LogCapture log;
    net::ScriptedUpstream upstream;
    net::Loops loops{1};
};

TEST_F(ModelList, IsSortedAndSkipsWhatHasNoName) {
    upstream.answers(
        {{.body = R"({"data":[{"id":"b"},{"id":"a"},{"name":"x"},{"id":1},{"id":"a"}]})"}});
    EXPECT_EQ(list(upstream.url("/v1/")).value(), (Models{"a", "a", "b"}));
    const auto asked = upstream.requests().at(0);
    EXPECT_EQ(asked.method + " " + asked.path, "GET /v1/models");
    EXPECT_EQ(asked.headers.get("authorization"), "Bearer sk-secret-1");

    std::string endless = R"({"data":[{"id":"a"})";
    for (int i = 0; i < 20'000; ++i) endless += R"(,{"id":"a"})";
    upstream.answers({{.body = endless + "]}"}});
    EXPECT_EQ(list(upstream.url()).value().size(), 10'000u);
}

TEST_F(ModelList, KnowsTheKeyHeaderOfMessages) {
    upstream.answers([](const net::ScriptedUpstream::Request& request) {
        return request.headers.get("x-api-key") == "sk-secret-1"
                   ? net::Answer{.body = R"({"data":[{"id":"a"}]})"}
                   : net::Answer{.status = 401};
    });
    const auto models = loops.run([&] {
        return gateway::list_openai_models(upstream.url(), "sk-secret-1",
                                           settings::ProviderProtocol::Anthropic);
    });
    EXPECT_EQ(models.value(), Models{"a"});
}

TEST_F(ModelList, SaysWhyThereIsNone) {
    const struct {
        net::Answer answer;
        const char* error;
    } cases[] = {
        {{.body = R"({"data":{}})"}, "接口未返回可用模型，请手动填写 Model Name"},
        {{.body = "<html>"}, "解析模型列表失败: "},
        {{.body = R"({"data":[)", .end = net::Answer::End::Cut}, "解析模型列表失败: "},
        {{.status = 401}, "鉴权失败 (401)"},
        {{.status = 418, .body = "no key sk-secret-1"}, "上游返回 HTTP 418：no key sk-s****et-1"},
        {net::Answer::hang_up(), "网络请求失败："},
    };
    for (const auto& c : cases) {
        upstream.answers({c.answer});
        const auto models = list(upstream.url());
        ASSERT_TRUE(models.has_error());
        EXPECT_THAT(models.error().message, testing::StartsWith(c.error));
    }
    EXPECT_FALSE(log.has("sk-secret-1"));

    const auto asked = upstream.requests().size();
    EXPECT_THAT(list(upstream.url("/API/Plan/v3/")).error().message,
                testing::HasSubstr("无公开模型列表接口"));
    EXPECT_EQ(upstream.requests().size(), asked);
}

}  // namespace
