// The parts of a loop. Only net/ may include this, because it includes Asio and libcurl.
#pragma once

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <list>

#include "net/curl_loop.hpp"
#include "net/loop.hpp"

namespace ravo::net {

namespace asio = boost::asio;

class Workers;

struct Loop::Parts {
    Parts(CurlShare& share, Workers& workers)
        : workers(workers), curl(io, share), stay(io.get_executor()) {}

    // A task for which no other task waits, together with the function that owns its variables.
    struct Errand {
        std::function<Task<void>()> work;
        std::optional<Job<void>> job;
    };

    asio::io_context io{1};
    Workers& workers;
    CurlLoop curl;
    std::list<Errand> errands;
    asio::executor_work_guard<asio::io_context::executor_type> stay;
};

}  // namespace ravo::net
