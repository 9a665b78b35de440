#include "updates/channels.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <boost/beast/http/status.hpp>
#include <charconv>

#include "core/files.hpp"
#include "core/text.hpp"
#include "core/toml.hpp"
#include "core/version.hpp"
#include "net/job.hpp"
#include "skills/settings.hpp"

namespace ravo::updates {

using core::Result;
using namespace std::chrono_literals;

namespace {

namespace http = boost::beast::http;

constexpr int kMostRedirects = 10;
constexpr auto kListWithin = 8s;
constexpr std::size_t kLongestList = 256 * 1024;

struct ChannelState {
    std::string last_prefix;

    static constexpr std::string_view record_name = "ChannelState";
    static constexpr auto fields =
        core::Fields{core::defaulted("last_prefix", &ChannelState::last_prefix)};
};

struct RemoteMirrors {
    std::vector<std::string> mirrors;

    static constexpr std::string_view record_name = "RemoteMirrors";
    static constexpr auto fields =
        core::Fields{core::defaulted("mirrors", &RemoteMirrors::mirrors)};
};

std::filesystem::path state_file(const std::filesystem::path& config_dir) {
    return config_dir / "update_channel.toml";
}

std::optional<std::uint64_t> announced_length(const net::Headers& headers) {
    const std::string_view text = headers.get("content-length");
    std::uint64_t length = 0;
    std::from_chars(text.data(), text.data() + text.size(), length);
    return length > 0 ? std::optional(length) : std::nullopt;
}

bool is_redirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Runs a task and gives up after `limit`.
template <class T>
net::Task<Result<T>> within(std::chrono::milliseconds limit, net::Task<Result<T>> task) {
    net::Job<Result<T>> job(std::move(task));
    const bool done = co_await job.wait_for(limit);
    if (!done) co_return core::Error{"time-out"};
    co_return job.take();
}

net::Task<Result<net::Response>> open(const Source& source, std::string address,
                                      std::chrono::milliseconds limit) {
    for (int i = 0; i <= kMostRedirects; ++i) {
        if (!source.allows(address)) co_return core::Error{"address refused"};
        net::Call call("GET", address,
                       {{"user-agent", "RAVO-Updater/" + std::string(core::version())}});
        call.as_sent = true;
        auto sent = net::send(std::move(call));
        auto response = co_await within(limit, std::move(sent));
        if (!response || !is_redirect(response->status)) co_return response;
        const std::string_view next = response->headers.get("location");
        // A path without a host means the same server.
        const auto path = address.find('/', address.find("://") + 3);
        address = next.starts_with('/') ? address.substr(0, path) + std::string(next) : next;
    }
    co_return core::Error{"too many redirects"};
}

std::string normalize_prefix(std::string_view prefix) {
    return std::string(core::trim_end(core::trim(prefix), '/'));
}

}  // namespace

Attempts build_attempt_order(std::string_view user, std::string_view last,
                             const std::vector<std::string>& mirrors,
                             const std::vector<std::string>& proxies) {
    Attempts attempts;
    const auto add = [&](std::string_view label, std::string_view prefix) {
        ChannelAttempt attempt{std::string(label), normalize_prefix(prefix)};
        if (std::ranges::find(attempts, attempt.prefix, &ChannelAttempt::prefix) == attempts.end())
            attempts.push_back(std::move(attempt));
    };
    const auto add_given = [&](std::string_view label, std::string_view prefix) {
        if (!core::trim(prefix).empty()) add(label, prefix);
    };
    add_given("last", last);
    add("direct", "");
    add_given("user", user);
    for (const auto& mirror : mirrors) add_given("mirror", mirror);
    for (const auto& proxy : proxies) add_given("builtin", proxy);
    return attempts;
}

std::string load_last_prefix(const std::filesystem::path& config_dir) {
    const auto text = core::read_file(state_file(config_dir));
    const auto state = text ? core::read_toml<ChannelState>(*text) : ChannelState();
    return state ? normalize_prefix(state->last_prefix) : "";
}

void save_last_prefix(const std::filesystem::path& config_dir, const std::string& prefix) {
    // A failure is harmless: the next check only takes a little longer.
    (void)core::replace_file(state_file(config_dir), core::write_toml(ChannelState{prefix}));
}

net::Task<Result<std::string>> fetch(const Source& source, ChannelAttempt channel,
                                     std::string address, std::chrono::milliseconds longest_silence,
                                     std::size_t most_bytes, Received received) {
    auto response =
        co_await open(source, skills::apply_github_proxy(channel.prefix, address), longest_silence);
    if (!response) co_return core::wrap("请求失败", response.error());
    if (response->status < 200 || response->status > 299) {
        const std::string_view reason =
            http::obsolete_reason(http::int_to_status(response->status));
        co_return core::Error{fmt::format("HTTP {} {}", response->status, reason)};
    }
    const auto total = announced_length(response->headers);
    std::string text;
    for (;;) {
        auto next = response->body->next();
        auto piece = co_await within(longest_silence, std::move(next));
        if (!piece) co_return core::wrap("下载中断", piece.error());
        if (piece->empty()) break;
        text += *piece;
        if (text.size() > most_bytes) co_return core::Error{"下载中断"};
        if (received) received(text.size(), total);
    }
    if (text.empty()) co_return core::Error{"空响应"};
    co_return text;
}

net::Task<Attempts> find_channels(const Source& source, std::string user, std::string last) {
    std::vector<std::string> mirrors;
    if (!source.mirror_list.empty()) {
        Attempts roads{{"", ""}, {"", normalize_prefix(user)}};
        if (!source.proxies.empty()) roads.push_back({"", normalize_prefix(source.proxies[0])});
        for (const auto& road : roads) {
            const auto text =
                co_await fetch(source, road, source.mirror_list, kListWithin, kLongestList);
            if (!text) continue;
            const auto list = core::read_json<RemoteMirrors>(*text);
            if (!list) continue;
            mirrors = list->mirrors;
            break;
        }
    }
    co_return build_attempt_order(user, last, mirrors, source.proxies);
}

}  // namespace ravo::updates
