#include "platform/spawn.hpp"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <future>
#include <mutex>
#include <set>
#include <thread>

#include "core/descriptor.hpp"
#include "platform/processes.hpp"

namespace ravo::platform {
namespace {

using namespace std::chrono;

struct Pipe {
    core::Descriptor read_end, write_end;

    bool open() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return false;
        read_end = core::Descriptor(ends[0]);
        write_end = core::Descriptor(ends[1]);
        return true;
    }
};

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// Returns whether a text of the command contains a NUL. The child would only see the part before
// it, while we have checked the whole text.
bool has_nul(const Command& command) {
    const auto holds_nul = [](const std::string& text) {
        return text.find('\0') != std::string::npos;
    };
    return holds_nul(command.program) || holds_nul(command.directory) ||
           std::any_of(command.arguments.begin(), command.arguments.end(), holds_nul);
}

// Starts a child with posix_spawn, which is safe while other threads hold locks.
//
// Each child gets a session of its own. So it can't ask the user anything on our terminal, and all
// programs that it starts can be found by their session, even in another process group.
core::Result<pid_t> start(const Command& command, int output, int error_output) {
    if (has_nul(command)) return core::system_error(EINVAL);
    std::filesystem::path program = command.program;
    if (command.program.find('/') == std::string::npos) {
        const auto found = find_command_on_path(command.program, command.environment);
        if (!found) return core::system_error(ENOENT);
        program = *found;
    }
    program = std::filesystem::absolute(program);  // the child may start in another folder
    std::vector<std::string> arguments = {command.program};
    arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
    std::vector<std::string> environment = command.environment.lines();

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, output, 1);
    posix_spawn_file_actions_adddup2(&actions, error_output, 2);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    if (!command.directory.empty())
        posix_spawn_file_actions_addchdir_np(&actions, command.directory.c_str());

    // This program ignores SIGPIPE. The child must not, or it would go on writing when its reader
    // has gone.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigaddset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSID);

    pid_t pid = 0;
    const int failure = ::posix_spawn(&pid, program.c_str(), &actions, &attributes,
                                      pointers(arguments).data(), pointers(environment).data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (failure != 0) return core::system_error(failure);
    return pid;
}

void kill_session(pid_t leader) {
    ::kill(-leader, SIGKILL);
    // Searches until no new process appears: a process may have started another one just before it
    // was killed.
    std::set<pid_t> killed;
    std::size_t before = 0;
    do {
        before = killed.size();
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
            const std::string name = entry.path().filename();
            pid_t pid = 0;
            const char* const end = name.data() + name.size();
            if (std::from_chars(name.data(), end, pid).ptr != end || ::getsid(pid) != leader)
                continue;
            ::kill(pid, SIGKILL);
            killed.insert(pid);
        }
    } while (killed.size() != before);
}

// The commands that are running. While the mutex is locked, no other command can start.
struct Running {
    std::mutex mutex;
    std::set<pid_t> leaders;
} running;

using Deadline = std::optional<steady_clock::time_point>;

// Returns the remaining time as poll() wants it: -1 for no limit, 0 when the time is over.
milliseconds time_left(Deadline deadline) {
    if (!deadline) return milliseconds(-1);
    return std::clamp(ceil<milliseconds>(*deadline - steady_clock::now()), 0ms, milliseconds(1h));
}

// Waits for the end of one command.
class Run {
public:
    Run(pid_t pid, Pipe& output, Pipe& error_output, const Watch& watch, Finished& finished)
        : pid_(pid),
          watch_(watch),
          finished_(finished),
          streams_{{std::move(output.read_end), watch.output, finished.output},
                   {std::move(error_output.read_end), watch.error_output, finished.error_output}} {}

    void wait() {
        Deadline deadline;
        if (watch_.time_limit) deadline = steady_clock::now() + *watch_.time_limit;
        if (collect(deadline) && wait_for_end(deadline)) return;
        kill_session(pid_);
        // Reads what was written before the kill. Only a process that has left the session can
        // still keep the pipes open, so this wait is short.
        killed_ = true;
        collect(steady_clock::now() + 100ms);
        wait_for_end({});
        finished_.exit_status.reset();
    }

private:
    struct Stream {
        core::Descriptor from;
        const std::function<void(std::string_view)>& taker;
        std::string& kept;
    };

    // Returns whether the command must be ended now, because of its time limit or a stop.
    bool is_over(Deadline deadline) {
        if (killed_) return time_left(deadline) == 0ms;
        finished_.stopped = watch_.stop && watch_.stop();
        finished_.timed_out = !finished_.stopped && time_left(deadline) == 0ms;
        return finished_.stopped || finished_.timed_out;
    }

    // Reads both streams until they end. Returns false when the command has to be ended before
    // that.
    bool collect(Deadline deadline) {
        while (streams_[0].from || streams_[1].from) {
            if (is_over(deadline)) return false;
            auto wait = time_left(deadline);
            if (watch_.stop && (wait > 20ms || wait < 0ms)) wait = 20ms;
            pollfd waiting[] = {{*streams_[0].from, POLLIN, 0}, {*streams_[1].from, POLLIN, 0}};
            if (::poll(waiting, 2, static_cast<int>(wait.count())) <= 0) continue;
            for (int i = 0; i < 2; ++i)
                if (waiting[i].revents) take(streams_[i]);
        }
        return true;
    }

    void take(Stream& stream) {
        char buffer[16 * 1024];
        const ssize_t got = ::read(*stream.from, buffer, sizeof buffer);
        if (got > 0) {
            const std::string_view piece(buffer, static_cast<std::size_t>(got));
            if (stream.taker)
                stream.taker(piece);
            else
                stream.kept += piece;
        } else if (got == 0 || errno != EINTR) {
            stream.from.close();
        }
    }

    bool wait_for_end(Deadline deadline) {
        const bool watched = deadline || (watch_.stop && !killed_);
        for (;;) {
            int status = 0;
            const pid_t ended = ::waitpid(pid_, &status, watched ? WNOHANG : 0);
            if (ended == pid_ || (ended < 0 && errno != EINTR)) {
                if (ended == pid_ && WIFEXITED(status)) finished_.exit_status = WEXITSTATUS(status);
                return true;
            }
            if (!watched) continue;
            if (is_over(deadline)) return false;
            std::this_thread::sleep_for(1ms);
        }
    }

    const pid_t pid_;
    const Watch& watch_;
    Finished& finished_;
    Stream streams_[2];
    bool killed_ = false;
};

// Starts a child and a thread that waits for its end. Without such a wait, an ended child would
// still look alive.
core::Result<std::pair<pid_t, std::future<int>>> start_reaped(const Command& command) {
    const core::Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!nowhere) return core::system_error(errno);
    const auto pid = start(command, *nowhere, *nowhere);
    if (!pid) return pid.error();
    std::promise<int> ended;
    std::pair<pid_t, std::future<int>> started(*pid, ended.get_future());
    std::thread([pid = *pid, ended = std::move(ended)]() mutable {
        int status = 0;
        while (::waitpid(pid, &status, 0) < 0 && errno == EINTR) {
        }
        ended.set_value(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
    }).detach();
    return started;
}

int signal_pipe[2];  // global, because a signal handler can't use anything else

}  // namespace

core::Result<Finished> run_hidden(const Command& command, const Watch& watch) {
    Pipe output, error_output;
    if (!output.open() || !error_output.open()) return core::system_error(errno);
    std::unique_lock starting(running.mutex);
    const auto pid = start(command, *output.write_end, *error_output.write_end);
    if (!pid) return pid.error();
    running.leaders.insert(*pid);
    starting.unlock();
    output.write_end.close();
    error_output.write_end.close();

    Finished finished;
    Run(*pid, output, error_output, watch, finished).wait();
    starting.lock();
    running.leaders.erase(*pid);
    return finished;
}

core::Result<Finished> run_hidden(const Command& command, std::optional<milliseconds> time_limit) {
    return run_hidden(command, Watch{time_limit});
}

void end_commands_with_program() {
    if (::pipe2(signal_pipe, O_CLOEXEC) != 0) return;
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action {};
        if (::sigaction(signal, nullptr, &action) != 0 || action.sa_handler == SIG_IGN) continue;
        action.sa_handler = [](int signal) {
            const int saved = errno;
            const char number = static_cast<char>(signal);
            [[maybe_unused]] const auto written = ::write(signal_pipe[1], &number, 1);
            errno = saved;
        };
        action.sa_flags = SA_RESETHAND | SA_RESTART;
        ::sigaction(signal, &action, nullptr);
    }
    std::thread([] {
        char signal = 0;
        while (::read(signal_pipe[0], &signal, 1) != 1) {
        }
        running.mutex.lock();  // never unlocked, so that no further command starts
        for (const pid_t leader : running.leaders) kill_session(leader);
        ::signal(signal, SIG_DFL);
        ::kill(::getpid(), signal);
    }).detach();
}

core::Result<pid_t> start_detached(const Command& command) {
    const auto started = start_reaped(command);
    if (!started) return started.error();
    // Waits until the kernel shows the child's arguments, which takes a moment. Callers recognise
    // the child by them.
    const pid_t pid = started->first;
    for (int i = 0; i < 100 && command_line(pid).empty(); ++i) std::this_thread::sleep_for(1ms);
    return pid;
}

core::Result<std::optional<int>> start_detached(const Command& command, milliseconds patience) {
    auto started = start_reaped(command);
    if (!started) return started.error();
    std::future<int>& status = started->second;
    if (status.wait_for(patience) != std::future_status::ready) return std::optional<int>();
    return std::optional<int>(status.get());
}

Command hidden_git(std::vector<std::string> arguments, core::Environment environment) {
    environment.set("GIT_TERMINAL_PROMPT", "0");
    environment.set("GCM_INTERACTIVE", "never");
    environment.set("GIT_ASKPASS", "echo");
    return {"git", std::move(arguments), std::move(environment)};
}

}  // namespace ravo::platform
