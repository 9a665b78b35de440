// Writes the program's events (core/log.hpp) to standard error and into one file a day.
//
// A thread of its own writes them, so no request ever waits for a disk. When that can't follow for
// long, new events are lost, and a line says how many. What a terminal doesn't take in time it
// never gets. Long texts are cut, and addresses lose what stands before their "@".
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

// `log_file` is the name to which the day is added everywhere here: "ravo.log" stands for
// "ravo.log.2026-01-31" and its like. Days are days in UTC.

// Takes events for as long as the result lives; after that, all of them are written; those below
// `on_terminal` only into the file. RAVO_LOG_LEVEL sets the lowest level of both ("debug", "info",
// "warning", "error"), NO_COLOR takes the colours away.
core::Result<std::unique_ptr<core::log::Sink>> init_logging(
    const std::filesystem::path& log_file, const core::Environment& environment,
    core::log::Level on_terminal = core::log::Level::Info);

// Removes what is older than so many days, 0 meaning never. Answers how many files went.
std::size_t prune_logs(const std::filesystem::path& log_file, std::uint32_t retention_days,
                       const core::Clock& clock);
// Does so at once and then every day, for as long as the result lives.
[[nodiscard]] std::jthread keep_logs_pruned(const std::filesystem::path& log_file,
                                            std::function<std::uint32_t()> retention_days);

std::optional<std::filesystem::path> latest_log_file(const std::filesystem::path& log_file);

// The last lines of the newest file, the oldest first.
core::Result<std::vector<std::string>> tail_log(const std::filesystem::path& log_file,
                                                std::size_t lines);

}  // namespace ravo::platform
