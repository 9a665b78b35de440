// Fetches files of the publisher, directly or through a proxy, because the publisher can't always
// be reached.
//
// A proxy can send false data. So everything is checked first, and only a channel that sent the
// right data is remembered.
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
    std::string prefix;  // put in front of the whole address; empty: no proxy

    bool operator==(const ChannelAttempt&) const = default;
};
using Attempts = std::vector<ChannelAttempt>;

// Returns the channels in the order in which they are tried, each only once.
Attempts build_attempt_order(std::string_view user, std::string_view last,
                             const std::vector<std::string>& mirrors,
                             const std::vector<std::string>& proxies);

// The prefix that worked last. It is kept in the configuration folder.
std::string load_last_prefix(const std::filesystem::path& config_dir);
void save_last_prefix(const std::filesystem::path& config_dir, const std::string& prefix);

// Called for each piece, with the bytes so far and the whole length if the server has sent it.
using Received = std::function<void(std::uint64_t bytes, std::optional<std::uint64_t> total)>;

// Fetches a file. It may take any time, but no pause may be longer than `longest_silence`. The
// error message is short, because it is shown behind the name of the channel.
net::Task<core::Result<std::string>> fetch(const Source& source, ChannelAttempt channel,
                                           std::string address,
                                           std::chrono::milliseconds longest_silence,
                                           std::size_t most_bytes, Received received = {});

// Returns all channels. Loads the publisher's list of mirrors from the network.
net::Task<Attempts> find_channels(const Source& source, std::string user, std::string last);

}  // namespace ravo::updates
