#include "platform/spawn.hpp"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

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

// posix_spawn runs nothing of ours between fork and exec, so other threads may hold any lock.
core::Result<pid_t> start(const Command& command, int output, int error_output, short flags) {
    std::filesystem::path program = command.program;
    if (command.program.find('/') == std::string::npos) {
        const auto found = find_command_on_path(command.program, command.environment);
        if (!found) return core::system_error(ENOENT);
        program = *found;
    }
    program = std::filesystem::absolute(program);  // the child may start in another directory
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

    // We ignore SIGPIPE; a child that inherited this would write on for nobody.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigaddset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | flags);

    pid_t pid = 0;
    const int failure = ::posix_spawn(&pid, program.c_str(), &actions, &attributes,
                                      pointers(arguments).data(), pointers(environment).data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (failure != 0) return core::system_error(failure);
    return pid;
}

using Deadline = std::optional<steady_clock::time_point>;

// Keeps what arrives on both streams until they end. False when the deadline came first.
bool collect(core::Descriptor& output, core::Descriptor& error_output, Finished& finished,
             Deadline deadline) {
    const std::pair<core::Descriptor&, std::string&> streams[] = {
        {output, finished.output}, {error_output, finished.error_output}};
    while (output || error_output) {
        milliseconds left{-1};
        if (deadline) {
            left = std::min(ceil<milliseconds>(*deadline - steady_clock::now()), milliseconds(1h));
            if (left <= 0ms) return false;
        }
        pollfd waiting[] = {{*output, POLLIN, 0}, {*error_output, POLLIN, 0}};
        if (::poll(waiting, 2, static_cast<int>(left.count())) <= 0) continue;
        for (int i = 0; i < 2; ++i) {
            if (!waiting[i].revents) continue;
            auto& [stream, text] = streams[i];
            char buffer[16 * 1024];
            const ssize_t got = ::read(*stream, buffer, sizeof buffer);
            if (got > 0)
                text.append(buffer, static_cast<std::size_t>(got));
            else if (got == 0 || errno != EINTR)
                stream.close();
        }
    }
    return true;
}

// Empty when the deadline came first.
std::optional<int> wait_for_end(pid_t pid, Deadline deadline) {
    for (;;) {
        int status = 0;
        const pid_t ended = ::waitpid(pid, &status, deadline ? WNOHANG : 0);
        if (ended == pid || (ended < 0 && errno != EINTR)) return status;
        if (!deadline) continue;
        if (steady_clock::now() >= *deadline) return std::nullopt;
        std::this_thread::sleep_for(1ms);
    }
}

}  // namespace

core::Result<Finished> run_hidden(const Command& command, std::optional<milliseconds> time_limit) {
    Pipe output, error_output;
    if (!output.open() || !error_output.open()) return core::system_error(errno);
    // A group of its own can be killed as a whole. Without a limit the child stays in ours, so
    // that an interrupt from the terminal reaches it.
    const auto pid = start(command, *output.write_end, *error_output.write_end,
                           time_limit ? POSIX_SPAWN_SETPGROUP : 0);
    if (!pid) return pid.error();
    output.write_end.close();
    error_output.write_end.close();

    Deadline deadline;
    if (time_limit) deadline = steady_clock::now() + *time_limit;
    Finished finished;
    std::optional<int> status;
    if (collect(output.read_end, error_output.read_end, finished, deadline))
        status = wait_for_end(*pid, deadline);
    if (!status) {
        finished.timed_out = true;
        ::kill(-*pid, SIGKILL);
        wait_for_end(*pid, {});
    } else if (WIFEXITED(*status)) {
        finished.exit_status = WEXITSTATUS(*status);
    }
    return finished;
}

core::Result<pid_t> start_detached(const Command& command) {
    const core::Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!nowhere) return core::system_error(errno);
    const auto pid = start(command, *nowhere, *nowhere, POSIX_SPAWN_SETSID);
    if (!pid) return pid;
    // An ended child that nobody waits for would look alive.
    std::thread([pid = *pid] { wait_for_end(pid, {}); }).detach();
    // The kernel lets us go on a moment before it shows the arguments by which others know it.
    for (int i = 0; i < 100 && command_line(*pid).empty(); ++i) std::this_thread::sleep_for(1ms);
    return pid;
}

Command hidden_git(std::vector<std::string> arguments, core::Environment environment) {
    environment.set("GIT_TERMINAL_PROMPT", "0");
    environment.set("GCM_INTERACTIVE", "never");
    environment.set("GIT_ASKPASS", "echo");
    return {"git", std::move(arguments), std::move(environment)};
}

}  // namespace ravo::platform
