// Runs libcurl on one of our loops: its transfers, its sockets and its timer. Only net/ uses this.
//
// libcurl calls our callbacks in the middle of its work. At that moment no task may run and no
// transfer may end. So a callback only notes what happened, and the transfer is woken when libcurl
// has returned.
#pragma once

#include <curl/curl.h>

#include <array>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "net/task.hpp"

namespace ravo::net {

// Host names and TLS sessions that all loops share.
class CurlShare {
public:
    CurlShare();
    ~CurlShare();
    CurlShare(const CurlShare&) = delete;
    CurlShare& operator=(const CurlShare&) = delete;

    CURLSH* handle() const { return handle_; }

private:
    CURLSH* handle_;
    std::array<std::mutex, CURL_LOCK_DATA_LAST> locks_;
};

class CurlLoop {
    struct Socket;

public:
    // One request and its answer. After a complete answer, the connection is kept for the next
    // request. Otherwise it is closed when this object is destroyed.
    class Transfer {
    public:
        explicit Transfer(CurlLoop& loop);
        ~Transfer();
        Transfer(const Transfer&) = delete;
        Transfer& operator=(const Transfer&) = delete;

        void start();
        // Opens `changed` as soon as libcurl has returned. libcurl's callbacks use this.
        void wake();

        CURL* const easy;
        Gate changed;
        bool finished = false;
        CURLcode result = CURLE_OK;  // only valid when `finished` is true

    private:
        friend class CurlLoop;
        void leave();

        CurlLoop& loop_;
        std::vector<std::shared_ptr<Socket>> opened_;  // the sockets of this exchange
        bool runs_ = false;
        bool waking_ = false;
    };

    CurlLoop(boost::asio::io_context& io, CurlShare& share);
    ~CurlLoop();

    // Closes all connections. Destroy all transfers before that.
    void close();

private:
    using Clock = std::chrono::steady_clock;
    static constexpr auto kNever = Clock::time_point::max();

    static curl_socket_t open_socket(void* self, curlsocktype, curl_sockaddr* address);
    static int close_socket(void* self, curl_socket_t id);
    static int on_socket(CURL*, curl_socket_t id, int wanted, void* self, void*);
    static int on_timer(CURLM*, long milliseconds, void* self);
    std::shared_ptr<Socket> add_socket(curl_socket_t id);
    void drop_socket(curl_socket_t id);
    void wait_for(const std::shared_ptr<Socket>& socket);
    void keep_time();
    void run(curl_socket_t id, int events);
    void advance(curl_socket_t id, int events);
    void wake_transfers();
    void open();
    void watch_busy_servers();
    void count_transfers(int change);
    void close_when_idle();
    std::chrono::seconds longest_idle();

    boost::asio::io_context& io_;
    CurlShare& share_;
    CURLM* multi_ = nullptr;
    std::unordered_map<curl_socket_t, std::shared_ptr<Socket>> sockets_;
    Clock::time_point due_ = kNever;  // the time at which libcurl wants to be called
    boost::asio::steady_timer timer_;
    Clock::time_point timer_set_to_ = kNever;
    boost::asio::steady_timer busy_timer_;
    bool busy_timer_runs_ = false;
    boost::asio::steady_timer idle_timer_;
    bool idle_timer_runs_ = false;
    Clock::time_point last_used_;
    std::chrono::seconds slept_;  // how long the machine had slept at `woke_`
    Clock::time_point woke_;
    long transfers_ = 0;  // the number of running transfers
    bool starting_ = false;
    std::vector<Transfer*> to_wake_;
    std::vector<CURL*> spare_;  // handles to use again, because making one takes longer
};

}  // namespace ravo::net
