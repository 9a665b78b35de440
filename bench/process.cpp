/*
 * Finds the processes behind a port through /proc and adds up what they use. The port leads to the
 * inode numbers of its listening sockets, and these lead to the processes that hold one of them
 * open. The two sums take that list, and a process that has ended since then adds nothing to them.
 */
#include "process.hpp"

#include <time.h>
#include <unistd.h>

#include <charconv>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <string>

namespace bench {
namespace {

namespace fs = std::filesystem;

// Returns the names of the sockets, in the form that /proc/PID/fd uses.
std::set<std::string> listening_sockets(std::uint16_t port) {
    std::set<std::string> sockets;
    for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream file(table);
        std::string line;
        std::getline(file, line);
        while (std::getline(file, line)) {
            std::istringstream words(line);
            std::string number, local, remote, state, queues, timer, again, user, timeout, inode;
            words >> number >> local >> remote >> state >> queues >> timer >> again >> user >>
                timeout >> inode;
            // The address comes first and the port after the colon, in hexadecimal: 1F90 is 8000.
            // State 0A is a listening socket.
            const auto local_port = std::stoul(local.substr(local.find(':') + 1), nullptr, 16);
            if (state == "0A" && local_port == port) sockets.insert("socket:[" + inode + "]");
        }
    }
    return sockets;
}

}  // namespace

std::vector<pid_t> processes_listening_on(std::uint16_t port) {
    const auto sockets = listening_sockets(port);
    std::vector<pid_t> processes;
    std::error_code error;
    for (const auto& process : fs::directory_iterator("/proc")) {
        const std::string name = process.path().filename();
        pid_t pid = 0;
        // Names that do not start with a digit leave pid at 0, so only process directories go on.
        std::from_chars(name.data(), name.data() + name.size(), pid);
        if (pid == 0) continue;
        // With an error code, a directory that may not be read counts as empty instead of
        // throwing.
        for (const auto& file : fs::directory_iterator(process.path() / "fd", error)) {
            if (!sockets.contains(fs::read_symlink(file, error))) continue;
            processes.push_back(pid);
            break;
        }
    }
    return processes;
}

double processor_seconds(const std::vector<pid_t>& processes) {
    double seconds = 0;
    for (const pid_t pid : processes) {
        clockid_t clock;
        timespec time{};
        if (clock_getcpuclockid(pid, &clock) == 0 && clock_gettime(clock, &time) == 0)
            seconds += double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    }
    return seconds;
}

double resident_megabytes(const std::vector<pid_t>& processes) {
    double pages = 0;
    for (const pid_t pid : processes) {
        std::ifstream file("/proc/" + std::to_string(pid) + "/statm");
        double all = 0, resident = 0;
        file >> all >> resident;
        pages += resident;
    }
    // 25,600 pages of 4,096 bytes give 104.9 MB. Memory that processes share is counted once for
    // each of them.
    return pages * double(sysconf(_SC_PAGESIZE)) / 1e6;
}

}  // namespace bench
