#include "free/ask.hpp"

#include "core/text.hpp"
#include "gateway/forward.hpp"
#include "gateway/policy/upstream_url.hpp"
#include "net/client.hpp"

namespace ravo::free_models {

net::Task<core::Result<Reply>> ask(settings::ProviderConfig provider,
                                   settings::ProviderProtocol protocol, json::object question,
                                   std::chrono::milliseconds time_limit) {
    const bool anthropic = protocol == settings::ProviderProtocol::Anthropic;
    const auto credentials =
        anthropic ? gateway::Credentials::AnthropicKey : gateway::Credentials::Bearer;
    auto headers = gateway::copy_forward_headers({}, provider.api_key, credentials, {}, {});
    if (!headers) co_return headers.error();
    headers->set("content-type", "application/json");
    std::string url = anthropic ? policy::build_target_url(provider.base_url, "v1/messages")
                                : policy::chat_target(provider, "v1/chat/completions");
    question["model"] = provider.model_name;

    net::Call call("POST", std::move(url), std::move(*headers), core::write_sorted(question),
                   time_limit);
    auto answer = co_await net::send(std::move(call));
    if (!answer) co_return answer.error();
    constexpr std::size_t kLongestReply = 1024 * 1024;  // to a question of a few words
    const std::string body = co_await net::read_beginning(*answer->body, kLongestReply);
    co_return Reply{answer->status, core::to_utf8(body)};
}

}  // namespace ravo::free_models
