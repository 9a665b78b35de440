// Allows one desktop program for each user. A second start shows the window of the first program
// and ends.
//
// The first program listens on a port of this machine. If another program uses that port, it
// listens on a socket in the configuration folder instead.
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
        Acquired,        // no other program is running
        AlreadyRunning,  // the running program shows its window
        PortBusy         // there is no place to listen: continue without this protection
    };

    SingleInstance(const std::filesystem::path& config_dir, std::uint16_t port = kInstancePort);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    Outcome outcome() const { return outcome_; }
    // Calls `show_window` on another thread, each time the program is started again. It returns
    // false when this program is ending. Then the second program waits a while and continues.
    void serve(std::function<bool()> show_window);

private:
    core::Descriptor listener_;
    Outcome outcome_;
    std::thread server_;
};

}  // namespace ravo::windowing
