#include "gateway/policy/traffic_stats.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/saturate.hpp"
#include "core/text.hpp"

namespace ravo::policy {
namespace {

constexpr std::size_t kMostClients = 32;
constexpr std::size_t kMostChannels = 24;
constexpr std::size_t kShownClients = 8;
constexpr std::size_t kShownChannels = 12;

std::int64_t minute_of(core::UtcTime time) {
    return std::chrono::floor<std::chrono::minutes>(time).time_since_epoch().count();
}

template <class Minutes>
auto& minute_in(Minutes& minutes, std::int64_t number) {
    return minutes[static_cast<std::uint64_t>(number) % minutes.size()];
}

// Returns the entry with this name, and adds it if there is none.
template <class Map>
auto& entry_of(Map& map, std::string_view name) {
    const auto found = map.find(name);
    return found != map.end() ? found->second : map[std::string(name)];
}

// Several providers may have the same name.
template <class Map>
auto& channel_of(Map& channels, std::string_view provider_id, std::string_view name) {
    auto& channel = entry_of(channels, provider_id.empty() ? name : provider_id);
    channel.provider_id = provider_id;
    channel.provider_name = name;
    return channel;
}

template <class Map>
void keep_latest(Map& map, std::size_t most) {
    if (map.size() <= most) return;
    map.erase(std::min_element(map.begin(), map.end(), [](const auto& a, const auto& b) {
        return a.second.last_at < b.second.last_at;
    }));
}

template <class Entry>
void add_tokens(Entry& entry, const core::TokenUsage& usage) {
    core::add_saturating(entry.input_tokens, usage.input);
    core::add_saturating(entry.output_tokens, usage.output);
}

// Returns the best `most` entries of a map, the best one first.
template <class Entry, class Map, class Better>
std::vector<Entry> best_of(const Map& map, std::size_t most, Better better) {
    std::vector<Entry> list;
    for (const auto& [name, entry] : map) list.push_back(entry);
    std::stable_sort(list.begin(), list.end(), better);
    if (list.size() > most) list.resize(most);
    return list;
}

}  // namespace

std::string why(const TroubleView& trouble) {
    if (trouble.status == 0) return trouble.reason;
    return fmt::format("{} ({})", trouble.reason, trouble.status);
}

std::string client_name(std::string_view user_agent) {
    constexpr std::size_t kLongest = 48;
    const std::string_view text = core::trim(user_agent);
    if (text.empty()) return "本地客户端";
    return core::shorten(text.substr(0, text.find_first_of(" \t\r\n\v\f")), kLongest);
}

// A new day begins with a new minute, so the calendar is only asked once a minute.
void GatewayStatsCollector::State::enter_day(core::UtcTime now) {
    const std::int64_t minute = minute_of(now);
    if (minute == day_checked_in) return;
    day_checked_in = minute;
    std::string day = core::local_day(now);
    if (day == today) return;
    today = std::move(day);
    totals.today_requests = totals.today_input_tokens = totals.today_output_tokens = 0;
}

void GatewayStatsCollector::record(const RequestRecord& request) {
    std::string_view channel_name = request.provider_name;
    if (core::trim(channel_name).empty()) channel_name = "未知通道";
    state_.write([&](State& state) {
        const core::UtcTime now = clock_.utc();
        state.enter_day(now);
        ++state.totals.total_requests;
        ++state.totals.today_requests;
        ++(request.success ? state.totals.success_count : state.totals.failed_count);
        if (request.latency_ms) {
            core::add_saturating(state.latency_sum_ms, *request.latency_ms);
            ++state.latency_samples;
        }

        Minute& minute = minute_in(state.minutes, minute_of(now));
        if (minute.number != minute_of(now)) minute = {minute_of(now), {}};
        ++(request.success ? minute.counts.success : minute.counts.failed);

        auto& client = entry_of(state.clients, request.client_name);
        client.label = request.client_name;
        client.provider_id = request.provider_id;
        client.provider_name = request.provider_name;
        client.model_name = request.model_name;
        client.last_path = request.path;

        auto& channel = channel_of(state.channels, request.provider_id, channel_name);
        channel.last_model = request.model_name;

        const auto count = [&](auto& entry) {
            ++entry.request_count;
            if (!request.success) ++entry.failed_count;
            entry.last_at = now;
        };
        count(client);
        count(channel);
        keep_latest(state.clients, kMostClients);
        keep_latest(state.channels, kMostChannels);
    });
}

void GatewayStatsCollector::record_tokens_attributed(const core::TokenUsage& usage,
                                                     std::string_view client_name,
                                                     std::string_view provider_name,
                                                     std::string_view provider_id) {
    if (usage.input == 0 && usage.output == 0) return;
    state_.write([&](State& state) {
        const core::UtcTime now = clock_.utc();
        state.enter_day(now);
        auto& totals = state.totals;
        core::add_saturating(totals.total_input_tokens, usage.input);
        core::add_saturating(totals.total_output_tokens, usage.output);
        core::add_saturating(totals.today_input_tokens, usage.input);
        core::add_saturating(totals.today_output_tokens, usage.output);

        if (const auto client = state.clients.find(client_name); client != state.clients.end())
            add_tokens(client->second, usage);
        if (provider_name.empty()) return;
        auto& channel = channel_of(state.channels, provider_id, provider_name);
        if (channel.request_count == 0) channel.last_at = now;
        add_tokens(channel, usage);
    });
}

TrafficStatsView GatewayStatsCollector::snapshot(std::uint64_t active_requests) const {
    const State state = state_.copy();
    const core::UtcTime now = clock_.utc();
    TrafficStatsView view = state.totals;
    view.active_requests = active_requests;
    if (state.today != core::local_day(now))  // there was no request since midnight
        view.today_requests = view.today_input_tokens = view.today_output_tokens = 0;
    // The clock may have been put back since the start.
    if (started_at_ <= now && core::local_day(started_at_) == core::local_day(now))
        view.today_since = started_at_;
    if (view.total_requests > 0)
        view.fail_rate_percent = float(view.failed_count) / float(view.total_requests) * 100;
    if (state.latency_samples > 0)
        view.avg_latency_ms = state.latency_sum_ms / state.latency_samples;

    for (std::int64_t number = minute_of(now) - 59; number <= minute_of(now); ++number) {
        const Minute& minute = minute_in(state.minutes, number);
        view.hourly_buckets.push_back(minute.number == number ? minute.counts : HourlyBucketView());
    }
    view.active_clients = static_cast<std::uint32_t>(state.clients.size());
    view.active_channels = static_cast<std::uint32_t>(state.channels.size());
    view.recent_clients = best_of<ClientActivityView>(
        state.clients, kShownClients,
        [](const auto& a, const auto& b) { return a.last_at > b.last_at; });
    view.recent_channels = best_of<ChannelActivityView>(
        state.channels, kShownChannels,
        [](const auto& a, const auto& b) { return a.request_count > b.request_count; });
    return view;
}

}  // namespace ravo::policy
