#include "gateway/find_gateway.hpp"

#include <fmt/format.h>
#include <unistd.h>

#include <list>

#include "core/json.hpp"
#include "net/client.hpp"
#include "net/digest.hpp"
#include "net/job.hpp"
#include "platform/listeners.hpp"

namespace ravo::gateway {

using namespace std::chrono_literals;

constexpr auto kProbeLimit = 800ms;
constexpr auto kPause = 500ms;

namespace {

// Returns what a gateway of this user says about itself.
net::Task<std::optional<json::value>> ask_for_health(std::string host, std::uint16_t port) {
    const auto owner = platform::owner_of_listener(host, port);
    if (owner && *owner != ::geteuid()) co_return std::nullopt;
    net::Call call("GET", fmt::format("http://{}:{}/health", host, port), {}, {}, kProbeLimit);
    call.direct = true;
    const auto response = co_await net::send(std::move(call));
    if (!response || response->status < 200 || response->status > 299) co_return std::nullopt;
    constexpr std::size_t kLongerThanOurs = 4096;
    const std::string text = co_await net::read_beginning(*response->body, kLongerThanOurs);
    auto answer = core::parse_json(text);
    if (!answer || core::as_text(core::find(&*answer, "service")) != "RAVO") co_return std::nullopt;
    co_return std::move(*answer);
}

// Whether a record and all records in it can be read without some of their members.
template <class T>
constexpr bool kRequiresNothing = true;
template <class T>
constexpr bool kRequiresNothing<std::vector<T>> = kRequiresNothing<T>;
template <class Record, class Member>
constexpr bool may_be_missing(const core::Field<Record, Member>& field) {
    return field.presence != core::Presence::Required && kRequiresNothing<Member>;
}
template <core::Record T>
constexpr bool kRequiresNothing<T> = []<std::size_t... I>(std::index_sequence<I...>) {
    return (may_be_missing(core::field_at<I>(T::fields)) && ...);
}
(std::make_index_sequence<T::fields.count>());
static_assert(kRequiresNothing<policy::TrafficStatsView>,
              "a gateway that was started before an update doesn't send a new member");

}  // namespace

std::string gateway_id(const std::filesystem::path& config_dir) {
    std::error_code error;
    const auto path =
        std::filesystem::weakly_canonical(std::filesystem::absolute(config_dir, error), error);
    // Other machines may ask for the id, and should not learn the path.
    return net::sha256("ravo gateway " + (error ? config_dir : path).string());
}

net::Task<bool> is_reachable(std::string id, std::string host, std::uint16_t port) {
    const auto health = co_await ask_for_health(std::move(host), port);
    if (!health) co_return false;
    co_return core::as_text(core::find(&*health, "id")) == id;
}

net::Task<bool> wait_reachable(std::string id, std::string host, std::uint16_t port, int attempts,
                               net::Sleep sleep) {
    for (int i = 0; i < attempts; ++i) {
        const bool reachable = co_await is_reachable(id, host, port);
        if (reachable) co_return true;
        co_await sleep(kPause);
    }
    co_return false;
}

net::Task<std::optional<std::uint16_t>> probe_first_reachable(std::string id, std::string host,
                                                              std::vector<std::uint16_t> ports) {
    std::list<net::Job<bool>> probes;
    for (const auto port : ports) probes.emplace_back(is_reachable(id, host, port));
    for (const auto port : ports) {
        auto& probe = probes.front();
        while (!probe.done()) (void)co_await probe.wait_for(kProbeLimit);
        if (probe.take()) co_return port;
        probes.pop_front();
    }
    co_return std::nullopt;
}

net::Task<std::optional<policy::TrafficStatsView>> ask_for_traffic(std::string url,
                                                                   std::string key) {
    net::Call call("GET", url + "/v1/_ravo/traffic", {{"authorization", "Bearer " + key}}, {},
                   1200ms);
    call.direct = true;
    const auto response = co_await net::send(std::move(call));
    if (!response || response->status < 200 || response->status > 299) co_return std::nullopt;
    constexpr std::size_t kLongerThanOurs = 1024 * 1024;
    const std::string text = co_await net::read_beginning(*response->body, kLongerThanOurs);
    const auto traffic = core::read_json<policy::TrafficStatsView>(text);
    if (!traffic) co_return std::nullopt;
    co_return *traffic;
}

}  // namespace ravo::gateway
