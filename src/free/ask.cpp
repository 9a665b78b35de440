#include "free/ask.hpp"

#include "core/text.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "gateway/protocol/dialect.hpp"
#include "gateway/upstream/answer_forms.hpp"
#include "gateway/upstream/forward.hpp"
#include "net/client.hpp"

namespace ravo::free_models {
namespace {

// Returns the question in another form, after an upstream has rejected it. Returns an empty text
// when the error message names nothing that could be written in another way.
std::string written_anew(const protocol::RequestBody& question, const policy::Failure& refusal) {
    for (const auto& dialect : protocol::dialects_after({}, refusal, question.json())) {
        protocol::RequestEdit edit(question);
        protocol::apply_dialect(edit, dialect);
        if (std::string text = edit.text(); text != question.text()) return text;
    }
    return "";
}

net::Task<core::Result<Reply>> exchange(net::Call call, const gateway::Forms& forms,
                                        const core::Clock& clock) {
    Reply reply;
    reply.asked = clock.steady();
    auto answer = co_await net::send(std::move(call));
    if (!answer) co_return answer.error();
    constexpr std::size_t kLongestReply = 1024 * 1024;  // for a thousand tokens at most
    const std::string body = co_await net::read_beginning(*answer->body, kLongestReply);
    reply.status = answer->status;
    reply.text = core::to_utf8(body);
    // Some upstreams always stream their answers, even if that was not asked for.
    if (reply.ok() && !core::parse_json(reply.text))
        if (auto whole = forms.whole(reply.text)) reply.text = std::move(*whole);
    co_return reply;
}

}  // namespace

net::Task<core::Result<Reply>> ask(settings::ProviderConfig provider,
                                   settings::ProviderProtocol protocol, json::object question,
                                   std::chrono::milliseconds time_limit, const core::Clock& clock) {
    const bool anthropic = protocol == settings::ProviderProtocol::Anthropic;
    const auto& forms = anthropic ? gateway::kMessagesForms : gateway::kChatForms;
    const auto credentials =
        anthropic ? gateway::Credentials::AnthropicKey : gateway::Credentials::Bearer;
    auto headers = gateway::copy_forward_headers({}, provider.api_key, credentials, {}, {});
    if (!headers) co_return headers.error();
    headers->set("content-type", "application/json");
    const std::string url = anthropic ? policy::build_target_url(provider.base_url, "v1/messages")
                                      : policy::chat_target(provider, "v1/chat/completions");
    question["model"] = provider.model_name;
    const protocol::RequestBody body{json::value(std::move(question))};

    net::Call call("POST", url, *headers, body.text(), time_limit);
    auto reply = co_await exchange(std::move(call), forms, clock);
    if (anthropic || !reply || reply->ok()) co_return reply;
    std::string anew = written_anew(body, policy::failure_of(reply->status, reply->text));
    if (anew.empty()) co_return reply;
    net::Call again("POST", url, *headers, std::move(anew), time_limit);
    co_return co_await exchange(std::move(again), forms, clock);
}

}  // namespace ravo::free_models
