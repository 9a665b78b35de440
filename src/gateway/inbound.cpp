#include "gateway/inbound.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "core/text.hpp"
#include "gateway/client_check.hpp"
#include "gateway/policy/traffic_stats.hpp"

namespace ravo::gateway {
namespace {

constexpr std::size_t kLongestLabel = 48;

std::string label_of(const net::Headers& headers) {
    const auto own = core::trim(readable_header(headers, "x-ravo-client").value_or(""));
    return own.empty() ? client_label_of(headers) : std::string(own.substr(0, kLongestLabel));
}

std::string address_of(const net::Headers& headers, const std::optional<net::Peer>& peer) {
    if (peer) return peer->address;
    const auto forwarded = readable_header(headers, "x-forwarded-for").value_or("");
    return std::string(core::trim(forwarded.substr(0, forwarded.find(','))));
}

}  // namespace

std::optional<InboundTarget> inbound_target(const net::Headers& headers,
                                            const std::vector<std::string>& accepted_keys,
                                            const std::optional<net::Peer>& peer) {
    auto key = extract_client_api_key(headers);
    if (!key || std::find(accepted_keys.begin(), accepted_keys.end(), *key) == accepted_keys.end())
        return std::nullopt;
    return InboundTarget{std::move(*key), label_of(headers), address_of(headers, peer)};
}

std::string client_label_of(const net::Headers& headers) {
    return policy::client_label(readable_header(headers, "user-agent").value_or(""));
}

std::string new_request_id(core::UtcTime now) {
    static std::atomic<std::uint64_t> sequence{0};
    return fmt::format("{:x}-{:x}", core::unix_milliseconds(now), sequence++);
}

}  // namespace ravo::gateway
