#include "gateway/upstream/forward.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::gateway {
namespace {

using protocol::RequestBody;
using protocol::RequestEdit;

std::string text_of(const net::Headers& headers) {
    std::string text;
    for (const auto& [name, value] : headers) text += name + "=" + value + "|";
    return text;
}

TEST(Forward, KeepsWhatBelongsToTheClientAlone) {
    const net::Headers client{{"Host", "gateway"},
                              {"X-Api-Key", "client"},
                              {"Authorization", "Bearer client"},
                              {"Content-Length", "5"},
                              {"Accept-Encoding", "br"},
                              {"Anthropic-Version", "1"},
                              {"Anthropic-Beta", "b1"},
                              {"Anthropic-Beta", "b2"},
                              {"Connection", "close, X-Hop"},
                              {"x-hop", "1"},
                              {"Keep-Alive", "5"},
                              {"Proxy-Connection", "x"},
                              {"Proxy-Authorization", "x"},
                              {"TE", "trailers"},
                              {"Trailer", "x"},
                              {"Transfer-Encoding", "x"},
                              {"Upgrade", "x"},
                              {"Expect", "100-continue"},
                              {"Accept", "one"},
                              {"Accept", "two"}};
    const struct {
        const char* key;
        Credentials credentials;
        const char* sent;
    } cases[] = {
        {" k ", Credentials::Bearer, "Accept=one|Accept=two|authorization=Bearer  k |"},
        {" ", Credentials::Bearer, "Accept=one|Accept=two|"},
        {"", Credentials::AnthropicKey,
         "Accept=one|Accept=two|x-api-key=|anthropic-version=2023-06-01|"},
        {"k", Credentials::AnthropicItself,
         "Accept=one|Accept=two|x-api-key=k|anthropic-version=2023-06-01|"
         "Anthropic-Beta=b1|Anthropic-Beta=b2|"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(text_of(copy_forward_headers(client, c.key, c.credentials, {}, "-").value()),
                  c.sent);
    EXPECT_EQ(copy_forward_headers(client, "a\nb", Credentials::Bearer, {}, "-").error().message,
              "API Key 无法写入请求头");
}

TEST(Forward, RulesMayNotTouchCredentials) {
    const core::LogCapture log;
    policy::RuleEffects effects;
    effects.headers = {{"ACCEPT", "rule"},
                       {"x-new", "a\tb"},
                       {"Authorization", "rule"},
                       {"x-bad", "a\nb"},
                       {"x bad", "a"}};
    EXPECT_EQ(text_of(copy_forward_headers({{"accept", "one"}, {"accept", "two"}}, "k",
                                           Credentials::Bearer, effects, "id")
                          .value()),
              "ACCEPT=rule|x-new=a\tb|authorization=Bearer k|");
    EXPECT_EQ(log.lines(),
              (std::vector<std::string>{
                  "请求改写规则试图覆盖鉴权/协议头，已忽略 request_id=id header=Authorization",
                  "规则请求头值非法，已忽略 request_id=id header=x-bad",
                  "规则请求头名称非法，已忽略 request_id=id header=x bad"}));
}

TEST(Forward, RulesSetMembersOfTheBody) {
    policy::RuleEffects effects;
    effects.body_fields = {{"a", "1"}, {"b", "word"}, {"c", R"({"d":[]})"}};
    const struct {
        const char *body, *sent, *told;
    } cases[] = {
        {R"({"a":{"x":1},"z":0})", R"({"a":1,"z":0,"b":"word","c":{"d":[]}})", ""},
        {"[1, 2]", "[1, 2]", "请求体不是 JSON 对象，跳过规则 body_fields"},
        {"no JSON", "no JSON", "请求体不是合法 JSON，跳过规则 body_fields"},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        const core::LogCapture log;
        const RequestBody request{std::string(c.body)};
        RequestEdit body(request);
        apply_rule_body_fields(body, effects, "id");
        EXPECT_EQ(body.text(), c.sent);
        const std::string told = core::join(log.lines(), "");
        EXPECT_EQ(told.substr(0, told.find(" request_id")), c.told);
    }
}

}  // namespace
}  // namespace ravo::gateway
