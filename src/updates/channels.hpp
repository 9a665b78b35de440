// The ways to a publisher that can't always be reached: directly, or through a proxy.
//
// A proxy can answer anything. So what it answers is checked first, and only a channel whose answer
// was right is remembered.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "net/client.hpp"
#include "updates/source.hpp"

namespace ravo::updates {

struct ChannelAttempt {
    std::string label;   // "last", "direct", "user", "mirror" or "builtin"
    std::string prefix;  // stands in front of the whole address; empty: directly

    bool operator==(const ChannelAttempt&) const = default;
};
using Attempts = std::vector<ChannelAttempt>;

std::string normalize_prefix(std::string_view prefix);
// In the order in which they are tried, none twice.
Attempts build_attempt_order(std::string_view user, std::string_view last,
                             const std::vector<std::string>& mirrors,
                             const std::vector<std::string>& proxies);

// The prefix that worked last, kept in the configuration directory.
std::string load_last_prefix(const std::filesystem::path& config_dir);
void save_last_prefix(const std::filesystem::path& config_dir, const std::string& prefix);

// `received` hears of every piece, with the whole length when it was announced.
using Received = std::function<void(std::uint64_t bytes, std::optional<std::uint64_t> total)>;

// An answer that takes as long as it likes, as long as it keeps coming. A failure is worded for the
// line that tells of this channel.
net::Task<core::Result<std::string>> fetch(const Source& source, ChannelAttempt channel,
                                           std::string address,
                                           std::chrono::milliseconds longest_silence,
                                           std::size_t most_bytes, Received received = {});

// All channels there are now. The publisher's list of mirrors comes over the network.
net::Task<Attempts> find_channels(const Source& source, std::string user, std::string last);

}  // namespace ravo::updates
