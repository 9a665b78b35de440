// One desktop program a user: a second start shows the window of the first, and ends.
//
// The first holds a port on this machine and answers a greeting there. When another program has the
// port, even for a single connection, a socket in the configuration directory does the same.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <thread>

#include "core/descriptor.hpp"

namespace ravo::windowing {

constexpr std::uint16_t kInstancePort = 39674;

class SingleInstance {
public:
    enum class Outcome {
        Acquired,        // we are the first
        AlreadyRunning,  // the first has been asked to show its window
        PortBusy         // there is no place to answer at: go on without protection
    };

    SingleInstance(const std::filesystem::path& config_dir, std::uint16_t port = kInstancePort);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    Outcome outcome() const { return outcome_; }
    // Calls `show_window`, on a thread of its own, whenever another start asks for it. False means
    // that this program is ending: the other one waits for that a while, and goes on.
    void serve(std::function<bool()> show_window);

private:
    core::Descriptor listener_;
    Outcome outcome_;
    std::thread server_;
};

}  // namespace ravo::windowing
