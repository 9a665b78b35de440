// Measures several servers in front of the same upstream and prints one table. It measures them in
// turn, several times, so that other programs on the machine disturb all of them equally. bench/run
// prepares everything and starts it.

#include <fmt/format.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <future>
#include <optional>
#include <thread>

#include "clients.hpp"
#include "process.hpp"
#include "requests.hpp"
#include "upstream.hpp"
#include "wire.hpp"

namespace bench {
namespace {

using namespace std::chrono_literals;

// Stands for a value that cannot be measured. Differences and ratios with it are again NaN, so
// print_figure() ends up with a dash for them.
constexpr double kNothing = NAN;

struct Target {
    std::string name;
    std::uint16_t port = 0;
    std::vector<pid_t> processes = {};  // empty for the upstream itself
};

// One line of the table.
struct Figure {
    std::string name;
    std::string aim;
    int decimals = 2;
    bool added = false;  // true: shows the difference to the direct call
};

// A measurement that gives one value for each of its figures.
struct Row {
    std::vector<Figure> figures;
    int rounds = 1;
    // Must return one value for each figure, in the same order, because run() uses the position as
    // the index into figures.
    std::function<std::vector<double>(const Target&)> measure;
};

// Takes a copy, because it removes and reorders values. The position is rounded down: 200 values
// and a part of 0.5 give 0.5 × 199 = 99.5, so the result is the value at index 99 in sorted order.
double quantile(std::vector<double> values, double part) {
    // NaN has no place in an order, so nth_element could not work with it.
    std::erase_if(values, [](double value) { return std::isnan(value); });
    if (values.empty()) return kNothing;
    const auto at = values.begin() + std::ptrdiff_t(part * double(values.size() - 1));
    std::nth_element(values.begin(), at, values.end());
    return *at;
}

double median(std::vector<double> values) {
    return quantile(std::move(values), 0.5);
}

// Counts the answers of one ask() over all its connections together. With one connection,
// times(200) says yes 199 times, which makes 200 requests with the first. With 32 connections,
// times(100'000) allows 99,999 further requests on top of the 32 first ones. times(0) says no from
// the start, so each connection asks once.
std::function<bool()> times(int count) {
    return [left = count]() mutable { return --left > 0; };
}

// ---- The measurements

std::vector<double> time_one_at_a_time(const Target& target) {
    const Seen whole = ask(target.port, small_request(), 1, times(200));
    // Asks for two events. The second one comes later, so the first is measured alone.
    const Seen stream = ask(target.port, stream_request(Protocol::Chat, 2), 1, times(30));
    return {median(whole.answers), median(stream.first_events)};
}

// Measures how long new programs wait for a vendor that is far away. They ask one after another,
// and the slowest one counts. The very first is left out, because there may be no open connection
// yet.
std::vector<double> ask_from_far_away(const Target& target) {
    const std::string request = far_request();
    ask(target.port, request, 1, times(1));
    double slowest = 0;
    // Each ask() opens a connection of its own and closes it at the end, so the server sees ten
    // new clients in turn.
    for (int i = 0; i < 10; ++i)
        slowest = std::max(slowest, ask(target.port, request, 1, times(1)).answers.front());
    return {slowest};
}

std::vector<double> ask_on_32_connections(const Target& target) {
    constexpr int kThreads = 4;
    const std::string request = small_request();
    const std::int64_t start = now();
    const double used_before = processor_seconds(target.processes);
    // ask() counts events, not answers. A whole answer from the upstream holds one mark, so here
    // the two numbers agree.
    std::atomic<std::uint64_t> answers = 0;
    std::vector<std::future<void>> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.push_back(std::async(std::launch::async, [&] {
            // now() counts in microseconds, so no new question follows after one second. Those
            // under way are still finished.
            const auto again = [&] { return now() < start + 1'000'000; };
            ask(target.port, request, 32 / kThreads, again, &answers);
        }));
    for (auto& thread : threads) thread.get();
    const double used = processor_seconds(target.processes) - used_before;
    // Divides by the time that really passed, since the last answers come in after the second is
    // over. 50,000 answers in 1,000,000 µs are 50,000 a second, and 1.5 s of processor time for
    // them would be 30 µs each.
    return {double(answers) / double(now() - start) * 1e6,
            target.processes.empty() ? kNothing : used / double(answers) * 1e6};
}

std::vector<double> ask_as_agent(const Target& target, const std::string& request) {
    if (target.processes.empty()) return {kNothing};
    constexpr int kTimes = 40;
    const double used_before = processor_seconds(target.processes);
    ask(target.port, request, 1, times(kTimes));
    return {(processor_seconds(target.processes) - used_before) / kTimes * 1e3};
}

// Takes its readings in the middle of the streams. They last about 200 × 20 ms = 4 s, and the
// window runs from 1.5 s to 3.5 s, so neither their start nor their end falls into it. A longer
// window or fewer events would break this.
std::vector<double> hold_1000_streams(const Target& target, Protocol protocol) {
    constexpr int kStreams = 1000;
    constexpr int kEvents = 200;  // for four seconds
    std::atomic<std::uint64_t> events = 0;
    auto clients = std::async(std::launch::async, [&] {
        return ask(target.port, stream_request(protocol, kEvents), kStreams, times(0), &events);
    });
    std::this_thread::sleep_for(1500ms);  // until all streams have begun
    const std::uint64_t counted_before = events;
    const double used_before = processor_seconds(target.processes);
    std::this_thread::sleep_for(2s);
    const std::uint64_t counted = events - counted_before;
    const double used = processor_seconds(target.processes) - used_before;
    // Must be read before clients.get(), which waits until the streams are over.
    const double memory = resident_megabytes(target.processes);
    const double late = quantile(clients.get().delays, 0.99);
    if (target.processes.empty()) return {kNothing, late, kNothing};
    return {used / double(counted) * 1e6, late, memory};
}

std::vector<double> measure_memory(const Target& target) {
    if (target.processes.empty()) return {kNothing};
    return {resident_megabytes(target.processes)};
}

std::vector<double> measure_memory_after(const Target& target, int requests) {
    if (target.processes.empty()) return {kNothing};
    ask(target.port, small_request(), 32, times(requests));
    std::this_thread::sleep_for(25s);  // so that the server can free memory
    return measure_memory(target);
}

std::vector<Row> rows(int requests) {
    // Builds the large request once, together with the row, so all rounds and targets send the
    // same bytes.
    const auto agent = [](std::string name, std::string aim, Protocol protocol) {
        return Row{{{"agent's request, " + name + ": CPU ms", std::move(aim)}},
                   5,
                   [request = agent_request(protocol)](const Target& target) {
                       return ask_as_agent(target, request);
                   }};
    };
    const auto streams = [](const std::string& name, std::string aim, Protocol protocol) {
        return Row{
            {{"1,000 streams, " + name + ": CPU µs an event", std::move(aim)},
             {"1,000 streams, " + name + ": 99 of 100 within ms", "5"},
             {"1,000 streams, " + name + ": memory in MB", "100", 0}},
            3,
            [protocol](const Target& target) { return hold_1000_streams(target, protocol); }};
    };
    // The rows run in this order. Idle memory must be read before the later rows put load on the
    // servers.
    return {
        {{{"idle: memory in MB", "25", 0}}, 1, measure_memory},
        // This must come first, because the other measurements leave connections open.
        {{{"vendor 100 ms away, new client: ms", "105", 0}}, 1, ask_from_far_away},
        {{{"small request: ms added", "2 ×", 3, true},
          {"first event of a stream: ms added", "1.5 ×", 3, true}},
         15,
         time_one_at_a_time},
        {{{"32 connections: requests a second", "0.25 ×", 0},
          {"32 connections: CPU µs a request", "", 0}},
         5,
         ask_on_32_connections},
        agent("relayed", "6 ×", Protocol::Chat),
        agent("from Messages", "8", Protocol::Messages),
        agent("from Responses", "8", Protocol::Responses),
        streams("relayed", "1.6 ×", Protocol::Chat),
        streams("from Messages", "2.5 ×", Protocol::Messages),
        streams("from Responses", "2.5 ×", Protocol::Responses),
        {{{fmt::format("after {} requests: memory in MB", requests), "idle + 10", 0}},
         1,
         [requests](const Target& target) { return measure_memory_after(target, requests); }},
    };
}

// ---- The table

constexpr std::size_t kDirect = 0, kNginx = 1;  // positions in the list of targets

void print_line(const std::vector<std::string>& cells) {
    fmt::print("{:<50}", cells.front());
    for (std::size_t i = 1; i < cells.size(); ++i) fmt::print("{:>11}", cells[i]);
    fmt::print("\n");
    fflush(stdout);
}

// Each target after nginx gets a second column for its ratio. print_figure() must add cells by the
// same rule, or the columns shift. With the three fixed targets the line is: empty, direct, nginx,
// ravo, of nginx, aim.
void print_heading(const std::vector<Target>& targets) {
    std::vector<std::string> cells{""};
    for (std::size_t i = 0; i < targets.size(); ++i) {
        cells.push_back(targets[i].name);
        if (i > kNginx) cells.push_back("of nginx");
    }
    cells.push_back("aim");
    print_line(cells);
}

void print_figure(const Figure& figure, const std::vector<double>& values) {
    std::vector<std::string> cells{figure.name};
    for (std::size_t i = 0; i < values.size(); ++i) {
        const bool known = !std::isnan(values[i]);
        cells.push_back(known ? fmt::format("{:.{}f}", values[i], figure.decimals) : "-");
        if (i <= kNginx) continue;
        // A median of 0.30 against 0.20 for nginx gives 1.50 ×. If either is NaN, so is the ratio.
        const double ratio = values[i] / values[kNginx];
        cells.push_back(std::isnan(ratio) ? "-" : fmt::format("{:.2f} ×", ratio));
    }
    cells.push_back(figure.aim);
    print_line(cells);
}

// After its first failure a target is skipped in all further rounds. Its figures then rest on the
// rounds before the failure, and the message is printed below them.
void run(const Row& row, const std::vector<Target>& targets) {
    // Indexes: figure, target, round.
    std::vector values(row.figures.size(), std::vector<std::vector<double>>(targets.size()));
    std::vector<std::string> failures(targets.size());
    for (int round = 0; round < row.rounds; ++round) {
        for (std::size_t i = 0; i < targets.size(); ++i) {
            // Starts with NaN, so a target that fails or is skipped still adds one value to each
            // figure. The subtraction below relies on this when it takes the direct value with
            // back().
            std::vector<double> measured(row.figures.size(), kNothing);
            try {
                if (failures[i].empty()) measured = row.measure(targets[i]);
            } catch (const std::exception& failure) {
                failures[i] = failure.what();
            }
            for (std::size_t figure = 0; figure < measured.size(); ++figure) {
                auto& of_figure = values[figure];
                // The direct target comes first in the list, so back() is its value from this same
                // round. 0.150 ms through a server and 0.120 ms direct make 0.030 ms added.
                if (row.figures[figure].added && i != kDirect)
                    measured[figure] -= of_figure[kDirect].back();
                of_figure[i].push_back(measured[figure]);
            }
        }
    }
    for (std::size_t figure = 0; figure < row.figures.size(); ++figure) {
        std::vector<double> medians;
        for (const auto& of_target : values[figure]) medians.push_back(median(of_target));
        print_figure(row.figures[figure], medians);
    }
    for (std::size_t i = 0; i < targets.size(); ++i)
        if (!failures[i].empty()) fmt::print("  {}: {}\n", targets[i].name, failures[i]);
}

// ---- The command line

std::uint16_t port_of(std::string_view url) {
    for (const std::string_view host : {"http://127.0.0.1:", "http://localhost:"})
        if (url.starts_with(host))
            return std::uint16_t(std::stoul(std::string(url.substr(host.size()))));
    throw std::runtime_error("only addresses like http://127.0.0.1:8000 are measured");
}

// This process holds both ends of the direct streams, which makes 2,000 sockets for 1,000 streams.
// A soft limit of 1,024 would be too low for that, so it is raised to the hard limit.
void allow_many_connections() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

int measure(const std::vector<std::string>& arguments) {
    const std::string usage =
        "usage: bench/run [--against URL] [--only WORDS] [--requests COUNT]\n";
    std::vector<Target> targets{{"direct"}, {"nginx"}, {"ravo"}};
    // The first three arguments are the addresses of direct, nginx and ravo, in this order. at()
    // throws when one is absent.
    for (auto& target : targets) target.port = port_of(arguments.at(&target - targets.data()));
    std::string only;
    int requests = 100'000;
    for (std::size_t i = targets.size(); i < arguments.size(); i += 2) {
        const std::string& option = arguments[i];
        if (i + 1 == arguments.size()) throw std::runtime_error(usage);
        const std::string& value = arguments[i + 1];
        if (option == "--against")
            targets.push_back({"other", port_of(value)});
        else if (option == "--only")
            only = value;
        else if (option == "--requests")
            requests = std::stoi(value);
        else
            throw std::runtime_error(usage);
    }

    allow_many_connections();
    // The servers must already be listening here. The direct target keeps an empty list, because
    // its upstream runs inside this process, and the measurements take an empty list as the sign
    // to give no processor time and no memory.
    for (auto& target : targets)
        if (&target != &targets[kDirect]) target.processes = processes_listening_on(target.port);
    const Upstream upstream(targets[kDirect].port);

    double load = 0;
    getloadavg(&load, 1);
    fmt::print("{} processors, {:.0f} busy before\n\n", std::thread::hardware_concurrency(), load);
    print_heading(targets);
    for (const auto& row : rows(requests)) {
        // One matching figure runs its whole row, so `--only memory` also runs the three rows with
        // 1,000 streams. Without the option, the empty text is found in each name.
        const bool wanted = std::any_of(
            row.figures.begin(), row.figures.end(),
            [&](const Figure& figure) { return figure.name.find(only) != std::string::npos; });
        if (wanted) run(row, targets);
    }
    return 0;
}

}  // namespace
}  // namespace bench

int main(int count, char** arguments) {
    try {
        return bench::measure({arguments + 1, arguments + count});
    } catch (const std::exception& failure) {
        fmt::print(stderr, "{}\n", failure.what());
        return 1;
    }
}
