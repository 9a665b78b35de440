#include "app/access_info.hpp"

#include <gmock/gmock.h>

#include "app/testing.hpp"

using namespace ravo;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

settings::ProviderConfig provider(const char* name, const char* alias, bool enabled = true) {
    auto provider = settings::new_provider(name, "custom", "https://example.com", "key", "model");
    provider.id = name;
    if (*alias) provider.model_alias = alias;
    provider.enabled = enabled;
    return provider;
}

settings::AppConfig config() {
    settings::AppConfig config;
    config.gateway_client_api_key = "the-key";
    config.providers = {provider("a", ""), provider("b", "fast"), provider("c", "fast"),
                        provider("d", "off", false)};
    config.active_provider_id = "b";
    return config;
}

const std::vector<std::string> kLan = {"10.0.0.5", "192.168.1.20"};

}  // namespace

TEST(AccessInfo, TellsOtherMachinesWhatToEnterWhileTheGatewayIsShared) {
    settings::AppConfig shared = config();
    const auto closed = app::lan_share_info_from_config(shared, kLan);
    EXPECT_EQ(closed.api_key + " " + closed.model_id, "the-key fast");
    EXPECT_THAT(closed.hosts, IsEmpty());
    EXPECT_EQ(closed.copy_text, "");

    shared.allow_lan_access = true;
    const auto open = app::lan_share_info_from_config(shared, kLan);
    EXPECT_THAT(open.openai_bases,
                ElementsAre("http://10.0.0.5:8787/v1", "http://192.168.1.20:8787/v1"));
    EXPECT_EQ(open.copy_text,
              "OpenAI Base: http://10.0.0.5:8787/v1\nAnthropic Base: http://10.0.0.5:8787\n"
              "OpenAI Base: http://192.168.1.20:8787/v1\nAnthropic Base: http://192.168.1.20:8787\n"
              "Model: fast");
    EXPECT_EQ(app::lan_share_info_from_config(shared, {}).copy_text, "");
}

TEST(AccessInfo, ListsEveryModelOnce) {
    settings::AppConfig local = config();
    const auto info = app::local_access_info_from_config(local, kLan);
    EXPECT_EQ(info.models_url, "http://127.0.0.1:8787/v1/models");
    std::string labels;
    for (const auto& entry : info.entries) labels += entry.label + "=" + entry.model_id + " ";
    EXPECT_EQ(labels, "kotai=kotai b=fast ");
    local.host = "0.0.0.0";
    EXPECT_EQ(app::local_access_info_from_config(local, kLan).lan_host, "10.0.0.5");
}

TEST(AccessInfo, AsksTheGatewayForItsModelsAsAClientWould) {
    const core::TempDir home;
    net::ScriptedUpstream server;
    settings::AppConfig settings = config();
    settings.port = server.port();
    settings.port_fallback_enabled = false;
    app::AppRuntime runtime{
        std::make_shared<settings::ConfigStore>(
            settings::AppPaths(home.path()), settings::FreeRoutes(core::Environment()), settings),
        {}};
    const struct {
        net::Answer answer;
        const char* report;
    } cases[] = {
        {{200, R"({"data":[{"id":"a"},{},{"id":7},{"id":"b"}]})"}, R"(true 200 ["a","b"] null)"},
        {{200, "[]"}, "true 200 [] null"},
        {{200, "<p>"}, "false 200 [] \"响应不是合法 JSON："},
        {{401, "no"}, R"(false 401 [] "鉴权失败 (401)：API Key 无效或未授权")"},
    };
    for (const auto& c : cases) {
        server.answers({app::health_of(home.path()), c.answer});
        const json::value report = core::to_value(runtime.wait(app::fetch_local_models(runtime)));
        std::string text;
        for (const char* name : {"ok", "status", "modelIds", "error"})
            text += (text.empty() ? "" : " ") + core::write_compact(report.at(name));
        EXPECT_THAT(text, testing::StartsWith(c.report));
        EXPECT_EQ(server.requests().back().headers.get("authorization"), "Bearer the-key");
    }
    server.answers({app::health_of(home / "other"), {200, R"({"data":[{"id":"theirs"}]})"}});
    EXPECT_FALSE(runtime.wait(app::fetch_local_models(runtime)).ok)
        << "the gateway of another configuration";
}

TEST(AccessInfo, AsksAGatewayWhereItListens) {
    settings::AppConfig elsewhere = config();
    elsewhere.host = "127.0.0.2";
    app::TestProgram program(elsewhere);
    program.port();
    EXPECT_TRUE(program.wait(app::fetch_local_models(*program.runtime)).ok);
}
