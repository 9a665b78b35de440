// What went through the gateway since it started: counts, the last hour minute by minute, and the
// latest clients and channels (providers). This is only kept in memory.
//
// Pages may show the views of a gateway that was started before an update. So no member is
// required.
//
// Every request writes here, from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "core/guarded.hpp"
#include "core/record.hpp"
#include "core/token_usage.hpp"

namespace ravo::policy {

// Counts requests that were refused or failed before they had a provider and a model.
inline constexpr std::string_view kNoProvider = "网关";
inline constexpr std::string_view kNoModel = "-";

struct HourlyBucketView {  // one minute
    std::uint32_t success = 0;
    std::uint32_t failed = 0;

    static constexpr std::string_view record_name = "HourlyBucketView";
    static constexpr auto fields = core::Fields{
        core::defaulted("success", &HourlyBucketView::success),
        core::defaulted("failed", &HourlyBucketView::failed),
    };
};

struct ClientActivityView {
    std::string label;
    std::string provider_name;  // the name, the model and the path belong to the latest request
    std::string model_name;
    std::uint32_t request_count = 0;
    std::uint32_t failed_count = 0;
    std::uint64_t input_tokens = 0;
    std::uint64_t output_tokens = 0;
    std::string last_path;
    core::UtcTime last_at{};
    std::string provider_id;  // of the latest request; empty when no provider was asked

    static constexpr std::string_view record_name = "ClientActivityView";
    static constexpr auto fields = core::Fields{
        core::defaulted("label", &ClientActivityView::label),
        core::defaulted("provider_name", &ClientActivityView::provider_name),
        core::defaulted("model_name", &ClientActivityView::model_name),
        core::defaulted("request_count", &ClientActivityView::request_count),
        core::defaulted("failed_count", &ClientActivityView::failed_count),
        core::defaulted("input_tokens", &ClientActivityView::input_tokens),
        core::defaulted("output_tokens", &ClientActivityView::output_tokens),
        core::defaulted("last_path", &ClientActivityView::last_path),
        core::defaulted("last_at", &ClientActivityView::last_at),
        core::defaulted("provider_id", &ClientActivityView::provider_id),
    };
};

struct ChannelActivityView {
    std::string provider_name;
    std::uint32_t request_count = 0;
    std::uint32_t failed_count = 0;
    std::uint64_t input_tokens = 0;
    std::uint64_t output_tokens = 0;
    std::string last_model;
    core::UtcTime last_at{};
    std::optional<core::UtcTime> last_answer_at;  // since its key or address last changed
    std::string provider_id;                      // empty when the channel is no provider

    static constexpr std::string_view record_name = "ChannelActivityView";
    static constexpr auto fields = core::Fields{
        core::defaulted("provider_name", &ChannelActivityView::provider_name),
        core::defaulted("request_count", &ChannelActivityView::request_count),
        core::defaulted("failed_count", &ChannelActivityView::failed_count),
        core::defaulted("input_tokens", &ChannelActivityView::input_tokens),
        core::defaulted("output_tokens", &ChannelActivityView::output_tokens),
        core::defaulted("last_model", &ChannelActivityView::last_model),
        core::defaulted("last_at", &ChannelActivityView::last_at),
        core::optional("last_answer_at", &ChannelActivityView::last_answer_at),
        core::defaulted("provider_id", &ChannelActivityView::provider_id),
    };
};

// What ends a trouble: another key, other settings of the provider, or another provider.
enum class Cure { Provider, Key, Settings };
constexpr auto spellings(Cure) {
    return std::array{core::Spelling{"provider", Cure::Provider}, core::Spelling{"key", Cure::Key},
                      core::Spelling{"settings", Cure::Settings}};
}

// A provider that has not answered since it failed.
struct TroubleView {
    std::string provider_name;
    std::string reason;        // a few words, such as "额度用完"
    std::uint32_t status = 0;  // 0 when there was no answer
    std::uint32_t times = 0;   // how often the provider has failed since it last answered
    core::UtcTime since{};
    core::UtcTime last_at{};
    std::string stand_in;  // name of the provider that answers instead, if there is one
    std::string provider_id;
    std::string stand_in_id;
    bool stops_requests = false;  // requests still go to this provider
    Cure cure = Cure::Provider;

    static constexpr std::string_view record_name = "TroubleView";
    static constexpr auto fields = core::Fields{
        core::defaulted("provider_name", &TroubleView::provider_name),
        core::defaulted("reason", &TroubleView::reason),
        core::defaulted("status", &TroubleView::status),
        core::defaulted("times", &TroubleView::times),
        core::defaulted("since", &TroubleView::since),
        core::defaulted("last_at", &TroubleView::last_at),
        core::defaulted("stand_in", &TroubleView::stand_in),
        core::defaulted("provider_id", &TroubleView::provider_id),
        core::defaulted("stand_in_id", &TroubleView::stand_in_id),
        core::defaulted("stops_requests", &TroubleView::stops_requests),
        core::defaulted("cure", &TroubleView::cure),
    };
};

// Returns a text such as "额度用完 (429)".
std::string why(const TroubleView& trouble);

// A client that waits for the first word of its answer. It has waited for 15 seconds, or an attempt
// has failed.
struct WaitingClientView {
    std::string label;
    std::string provider_name;  // the provider that was asked last, or empty
    core::UtcTime since{};
    bool failed = false;  // true when an attempt has failed
    std::string provider_id;

    static constexpr std::string_view record_name = "WaitingClientView";
    static constexpr auto fields = core::Fields{
        core::defaulted("label", &WaitingClientView::label),
        core::defaulted("provider_name", &WaitingClientView::provider_name),
        core::defaulted("since", &WaitingClientView::since),
        core::defaulted("failed", &WaitingClientView::failed),
        core::defaulted("provider_id", &WaitingClientView::provider_id),
    };
};

struct TrafficStatsView {
    std::uint64_t total_requests = 0;
    std::uint64_t today_requests = 0;
    std::uint64_t success_count = 0;
    std::uint64_t failed_count = 0;
    std::uint64_t avg_latency_ms = 0;
    float fail_rate_percent = 0;
    std::uint32_t active_clients = 0;  // known now; recent_clients has only some of them
    std::uint64_t total_input_tokens = 0;
    std::uint64_t total_output_tokens = 0;
    std::uint64_t today_input_tokens = 0;
    std::uint64_t today_output_tokens = 0;
    std::vector<HourlyBucketView> hourly_buckets;      // 60 minutes, the current one last
    std::vector<ClientActivityView> recent_clients;    // at most 8, the latest first
    std::vector<ChannelActivityView> recent_channels;  // at most 12, the busiest first
    std::uint64_t active_requests = 0;                 // requests that are being served now
    std::vector<WaitingClientView> waiting_clients;    // at most 8, the longest wait first
    std::vector<TroubleView> troubles;                 // the one that stops most requests first
    bool requests_fail = false;                        // the latest requests got no answer
    // When today's requests and tokens began to be counted. Unset when that was at midnight.
    std::optional<core::UtcTime> today_since;
    std::uint32_t active_channels = 0;  // known now; recent_channels has only some of them

    static constexpr std::string_view record_name = "TrafficStatsView";
    static constexpr auto fields = core::Fields{
        core::defaulted("total_requests", &TrafficStatsView::total_requests),
        core::defaulted("today_requests", &TrafficStatsView::today_requests),
        core::defaulted("success_count", &TrafficStatsView::success_count),
        core::defaulted("failed_count", &TrafficStatsView::failed_count),
        core::defaulted("avg_latency_ms", &TrafficStatsView::avg_latency_ms),
        core::defaulted("fail_rate_percent", &TrafficStatsView::fail_rate_percent),
        core::defaulted("active_clients", &TrafficStatsView::active_clients),
        core::defaulted("total_input_tokens", &TrafficStatsView::total_input_tokens),
        core::defaulted("total_output_tokens", &TrafficStatsView::total_output_tokens),
        core::defaulted("today_input_tokens", &TrafficStatsView::today_input_tokens),
        core::defaulted("today_output_tokens", &TrafficStatsView::today_output_tokens),
        core::defaulted("hourly_buckets", &TrafficStatsView::hourly_buckets),
        core::defaulted("recent_clients", &TrafficStatsView::recent_clients),
        core::defaulted("recent_channels", &TrafficStatsView::recent_channels),
        core::defaulted("active_requests", &TrafficStatsView::active_requests),
        core::defaulted("waiting_clients", &TrafficStatsView::waiting_clients),
        core::defaulted("troubles", &TrafficStatsView::troubles),
        core::defaulted("requests_fail", &TrafficStatsView::requests_fail),
        core::defaulted("today_since", &TrafficStatsView::today_since),
        core::defaulted("active_channels", &TrafficStatsView::active_channels),
    };
};

// Returns the short name of a client: the first word of its User-Agent.
std::string client_name(std::string_view user_agent);

struct RequestRecord {
    std::string client_name;
    std::string provider_name;
    std::string model_name;
    std::string path;                         // such as "v1/messages"
    std::optional<std::uint64_t> latency_ms;  // requests without a latency don't count for the mean
    bool success = false;
    std::string provider_id{};
};

class GatewayStatsCollector {
public:
    explicit GatewayStatsCollector(const core::Clock& clock)
        : clock_(clock), started_at_(clock.utc()) {}

    // Counts a request that was answered, refused or given up.
    void record(const RequestRecord& request);
    // Adds the tokens of a request that was counted before. Either name may be empty.
    void record_tokens_attributed(const core::TokenUsage& usage, std::string_view client_name,
                                  std::string_view provider_name,
                                  std::string_view provider_id = "");

    // Returns all counts, without `troubles` and other members that come from
    // policy/provider_health.hpp.
    TrafficStatsView snapshot(std::uint64_t active_requests) const;

private:
    struct Minute {
        std::int64_t number = 0;  // minutes since 1970
        HourlyBucketView counts;
    };
    struct State {
        TrafficStatsView totals;  // only its counters are used; each snapshot makes the lists
        std::uint64_t latency_sum_ms = 0;
        std::uint64_t latency_samples = 0;
        std::string today;                // the day to which the counters for today belong
        std::int64_t day_checked_in = 0;  // the minute in which the day was last checked
        std::array<Minute, 60> minutes;   // a minute's place is its number modulo 60
        std::map<std::string, ClientActivityView, std::less<>> clients;
        // The key is the provider's id, or the channel's name when it is no provider.
        std::map<std::string, ChannelActivityView, std::less<>> channels;

        void enter_day(core::UtcTime now);
    };

    const core::Clock& clock_;
    const core::UtcTime started_at_;
    core::Guarded<State> state_;
};

}  // namespace ravo::policy
