#include "gateway/endpoints.hpp"

#include <gmock/gmock.h>

#include "gateway/find_gateway.hpp"
#include "gateway/testing.hpp"

namespace ravo::gateway {
namespace {

using core::as_text;
using core::find;
using core::parsed;
using testing::HasSubstr;

class Endpoints : public testing::Test {
protected:
    static settings::AppConfig config(const std::string& url) {
        settings::AppConfig config;
        config.providers = {provider_at("a", url), provider_at("b", url), provider_at("c", url)};
        config.providers[1].model_alias = " alias ";
        config.providers[2].model_alias = "off";
        config.providers[2].enabled = false;
        config.active_provider_id = "b";
        return config;
    }
    net::ScriptedUpstream upstream;
    TestGateway gateway{config(upstream.url())};
};

TEST_F(Endpoints, HealthNamesTheActiveModel) {
    const std::string id = gateway_id(gateway.paths.config_dir);
    EXPECT_EQ(gateway.get("/health", {{"x-api-key", "wrong"}}).body,
              R"({"active_model":"up-b","id":")" + id + R"(","ok":true,"service":"RAVO"})");
    gateway.set([](auto& config) { config.providers.clear(); });
    EXPECT_EQ(gateway.get("/health").body,
              R"({"active_model":null,"id":")" + id + R"(","ok":false,"service":"RAVO"})");
}

TEST_F(Endpoints, ModelsAreTheNamesThatClientsUse) {
    const auto add_box = [&](const char* public_id, bool enabled) {
        policy::StrategyBox box;
        box.name = box.public_model_id = public_id;
        box.enabled = enabled;
        edit(gateway.state->stores->strategy_boxes, [&](auto& file) { file.boxes.push_back(box); });
    };
    add_box(" off ", true);
    add_box("alias", true);
    add_box(" ", true);
    add_box("idle", false);
    EXPECT_EQ(
        gateway.get("/v1/models").body,
        R"({"data":[{"created":0,"id":"kotai","object":"model","owned_by":"custom"},)"
        R"({"created":0,"id":"alias","object":"model","owned_by":"custom"},)"
        R"({"created":0,"id":"off","object":"model","owned_by":"strategy"}],"object":"list"})");
}

TEST_F(Endpoints, AnswerOnlyWhatTheyAreFor) {
    const struct {
        const char *method, *path;
        int status;
    } cases[] = {
        {"GET", "/", 404},           {"POST", "/", 404},          {"GET", "/v1/messages", 405},
        {"POST", "/v1/models", 405}, {"HEAD", "/v1/models", 200}, {"DELETE", "/health", 405}};
    for (const auto& c : cases)
        EXPECT_EQ(net::ask(gateway.port(), c.method, c.path).status(), c.status)
            << c.method << " " << c.path;
    const auto preflight =
        net::ask(gateway.port(), "OPTIONS", "/v1/_ravo/notify",
                 {{"origin", "https://page.example"}, {"access-control-request-method", "POST"}});
    EXPECT_EQ(preflight.status(), 200);
    EXPECT_EQ(preflight.headers.get("access-control-allow-origin"), "*");
}

TEST_F(Endpoints, ThePreviewIsWhatUpstreamsAreTold) {
    gateway.set([](auto& config) {
        config.workspace_rules.enabled = config.workspace_rules.docs_enabled = true;
        config.workspace_rules.rules_text = "Be brief.";
    });
    const auto preview = parsed(gateway.get("/v1/_ravo/workspace-rules").body);
    const std::string text(as_text(find(&preview, "inject_text")).value());
    EXPECT_THAT(text, HasSubstr("Be brief."));
    for (const auto& [path, body] :
         {std::pair{"/v1/chat/completions", R"({"messages":[{"role":"user","content":"hi"}]})"},
          {"/v1/messages", R"({"messages":[{"role":"user","content":"hi"}]})"},
          {"/v1/responses", R"({"input":"hi"})"}}) {
        gateway.post(path, body);
        const auto sent = parsed(upstream.requests().back().body);
        const auto& messages = find(&sent, "messages")->get_array();
        EXPECT_EQ(as_text(find(&messages.at(0), "content")), text) << path;
        EXPECT_THAT(as_text(find(&messages.at(1), "content")).value(), HasSubstr("[RAVO] 文档"));

        gateway.post(path, body, {{"x-ravo-client", "Me"}});
        EXPECT_THAT(upstream.requests().back().body, testing::Not(HasSubstr("Be brief.")));
    }
}

TEST_F(Endpoints, NotifyPassesMessagesOn) {
    const auto notify = [&](std::string_view message) {
        const auto answer = gateway.post("/v1/_ravo/notify", message);
        return std::to_string(answer.status()) + answer.body;
    };
    EXPECT_EQ(notify("{}"), R"(503{"error":"webhook notify is disabled","ok":false})");
    gateway.set([](auto& config) { config.workspace_rules.notify_enabled = true; });
    EXPECT_EQ(notify("{}"), R"(503{"error":"webhook is empty","ok":false})");
    gateway.set(
        [&](auto& config) { config.workspace_rules.notify_webhook = upstream.url("/robot?k=1"); });

    const struct {
        const char* message;
        net::Answer answer;
        const char *sent, *reported;
    } cases[] = {
        {R"({"title":" Done ","text":"all **good**"})",
         {200, R"({"errcode":0})"},
         R"({"markdown":{"text":"all **good**","title":"Done"},"msgtype":"markdown"})",
         R"(200{"ok":true})"},
        {"[]",
         {200, "thanks"},
         R"({"markdown":{"text":"RAVO","title":"RAVO"},"msgtype":"markdown"})",
         R"(200{"ok":true})"},
        {R"({"title":"t"})",
         {200, R"({"errcode":310000,"errmsg":"keywords"})"},
         R"({"markdown":{"text":"t","title":"t"},"msgtype":"markdown"})",
         R"(502{"error":"webhook errcode=310000: keywords","ok":false})"},
        {R"({"title":"t"})",
         {404, "gone"},
         R"({"markdown":{"text":"t","title":"t"},"msgtype":"markdown"})",
         R"(502{"error":"webhook 返回 HTTP 404: gone","ok":false})"},
        {R"({"title":"t"})", net::Answer::hang_up(),
         R"({"markdown":{"text":"t","title":"t"},"msgtype":"markdown"})",
         R"(502{"error":"webhook 请求失败","ok":false})"},
    };
    for (const auto& c : cases) {
        upstream.answers({c.answer});
        EXPECT_EQ(notify(c.message), c.reported);
        EXPECT_EQ(upstream.requests().back().body, c.sent);
    }
    const auto sent = upstream.requests().size();
    EXPECT_EQ(notify("{").substr(0, 3), "400");
    EXPECT_EQ(net::ask(gateway.port(), "POST", "/v1/_ravo/notify", {}, "{}").status(), 415);
    EXPECT_EQ(upstream.requests().size(), sent);
}

}  // namespace
}  // namespace ravo::gateway
