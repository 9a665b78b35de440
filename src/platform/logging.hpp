// Writes the program's events (core/log.hpp) to standard error and to one file for each day.
//
// A separate thread writes them, so no request ever waits for a disk. When the disk is too slow for
// long, new events are lost, and a line in the log says how many. A terminal that is too slow loses
// lines, too. A file ends at 1 GB. Long texts are cut. In addresses, the login in front of "@" is
// removed.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "core/clock.hpp"
#include "core/environment.hpp"
#include "core/error.hpp"
#include "core/log.hpp"

namespace ravo::platform {

// `log_file` is a name without the day: "ravo.log" stands for "ravo.log.2026-01-31" and all others.
// A day begins at midnight UTC.

// Writes events as long as the returned object exists. Events below `on_terminal` only go to the
// file. RAVO_LOG_LEVEL sets the lowest level for both ("debug", "info", "warning", "error").
// NO_COLOR turns colours off. Destroying the object writes all events that still wait.
core::Result<std::unique_ptr<core::log::Sink>> init_logging(
    const std::filesystem::path& log_file, const core::Environment& environment,
    core::log::Level on_terminal = core::log::Level::Info);

// Removes files older than `retention_days` and returns how many. 0 days means that all files stay.
std::size_t prune_logs(const std::filesystem::path& log_file, std::uint32_t retention_days,
                       const core::Clock& clock);
// Calls prune_logs at once and then every day, as long as the returned thread exists.
[[nodiscard]] std::jthread keep_logs_pruned(const std::filesystem::path& log_file,
                                            std::function<std::uint32_t()> retention_days);

std::optional<std::filesystem::path> latest_log_file(const std::filesystem::path& log_file);

// Returns the last lines of the newest file, in their order.
core::Result<std::vector<std::string>> tail_log(const std::filesystem::path& log_file,
                                                std::size_t lines);

}  // namespace ravo::platform
