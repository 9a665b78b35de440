#include "gateway/webhook.hpp"

#include <fmt/format.h>

#include "core/text.hpp"
#include "gateway/protocol/workspace_injection.hpp"
#include "net/client.hpp"

namespace ravo::gateway {

using namespace std::chrono_literals;

net::Task<core::Result<void>> send_to_webhook(std::string url, std::string title,
                                              std::string text) {
    net::Call call("POST", std::move(url), {{"content-type", "application/json"}},
                   core::write_sorted(protocol::webhook_markdown_payload(title, text)), 15s);
    auto answer = co_await net::send(std::move(call));
    if (!answer) co_return core::Error{"webhook 请求失败"};
    constexpr std::size_t kLongestVerdict = 64 * 1024;
    const std::string read = co_await net::read_beginning(*answer->body, kLongestVerdict);
    const std::string said = core::to_utf8(read);
    if (answer->status < 200 || answer->status > 299)
        co_return core::Error{fmt::format("webhook 返回 HTTP {}: {}", answer->status, said)};
    // Chat robots answer every message with status 200. The body says whether they accepted it.
    const auto verdict = core::parse_json(said);
    const json::value* code = verdict ? core::find(&*verdict, "errcode") : nullptr;
    if (!code || !code->is_int64() || code->get_int64() == 0) co_return core::Result<void>();
    co_return core::Error{
        fmt::format("webhook errcode={}: {}", code->get_int64(),
                    core::as_text(core::find(&*verdict, "errmsg")).value_or("unknown"))};
}

}  // namespace ravo::gateway
