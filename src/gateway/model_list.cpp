#include "gateway/model_list.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/policy/error_hint.hpp"
#include "gateway/upstream/forward.hpp"
#include "net/client.hpp"
#include "settings/vendors.hpp"

namespace ravo::gateway {

namespace log = core::log;
using namespace std::chrono_literals;

namespace {

net::Task<core::Result<net::Response>> ask(std::string url, std::string api_key,
                                           Credentials credentials) {
    auto headers = copy_forward_headers({}, api_key, credentials, {}, {});
    if (!headers) co_return headers.error();
    net::Call call("GET", std::move(url), std::move(*headers), {}, 20s);
    co_return co_await net::send(std::move(call));
}

}  // namespace

net::Task<core::Result<std::vector<std::string>>> list_openai_models(
    std::string base_url, std::string api_key, settings::ProviderProtocol protocol) {
    if (const auto reason = settings::models_discovery_unsupported_reason(base_url)) {
        log::warning("model discovery unsupported on plan endpoint",
                     {{"base_url", base_url}, {"reason", *reason}});
        co_return core::Error{*reason};
    }
    const std::string url = settings::resolve_models_list_url(base_url);
    auto answer = co_await ask(url, api_key, Credentials::Bearer);
    if (answer && answer->status == 401 && protocol == settings::ProviderProtocol::Anthropic)
        answer = co_await ask(url, api_key, Credentials::AnthropicKey);
    if (!answer) {
        const std::string hint = policy::explain(policy::failure_of(answer.error()));
        log::warning("list_openai_models request failed", {{"models_url", url}, {"error", hint}});
        co_return core::Error{hint};
    }
    constexpr std::size_t kLongestList = 16 * 1024 * 1024;
    const std::string body = co_await net::read_beginning(*answer->body, kLongestList);
    if (answer->status < 200 || answer->status > 299) {
        const std::string text = core::mask_secret_in(core::to_utf8(body), api_key);
        log::warning("list_openai_models http error",
                     {{"models_url", url}, {"status", answer->status}, {"body", text}});
        co_return core::Error{policy::explain(policy::failure_of(answer->status, text))};
    }

    const auto list = core::parse_json(body);
    if (!list) co_return core::Error{"解析模型列表失败: " + list.error().message};
    std::vector<std::string> models = model_ids(*list);
    if (models.empty()) {
        log::warning("list_openai_models returned empty data", {{"models_url", url}});
        co_return core::Error{"接口未返回可用模型，请手动填写 Model Name"};
    }
    std::ranges::sort(models);
    constexpr std::size_t kMostModels = 10'000;  // the registry and the pages get all of them
    if (models.size() > kMostModels) models.resize(kMostModels);
    co_return models;
}

std::vector<std::string> model_ids(const json::value& list) {
    std::vector<std::string> models;
    if (const auto* entries = core::as_array(core::find(&list, "data")))
        for (const auto& entry : *entries)
            if (const auto id = core::as_text(core::find(&entry, "id"))) models.emplace_back(*id);
    return models;
}

}  // namespace ravo::gateway
