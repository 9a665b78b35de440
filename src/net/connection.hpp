// Serves one client connection with HTTP/1.1, from its start to its end. Only net/ uses this.
//
// One task reads a request, calls the handler, sends the answer and starts again. The connection
// watches its input all the time, so it notices at once when the client leaves. Then it destroys
// the task, and with it the handler, the body and all their upstream calls.
#pragma once

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/basic_parser.hpp>
#include <memory>
#include <optional>
#include <string>

#include "core/clock.hpp"
#include "net/http.hpp"
#include "net/job.hpp"
#include "net/server.hpp"

namespace ravo::net {

// Counts one request among those that a loop is working on, as long as this object exists.
class Place {
public:
    Place() = default;
    explicit Place(std::atomic<std::size_t>& taken) : taken_(&taken) { ++taken; }
    Place(Place&& other) noexcept : taken_(std::exchange(other.taken_, nullptr)) {}
    Place& operator=(Place&& other) noexcept {
        std::swap(taken_, other.taken_);
        return *this;
    }
    ~Place() {
        if (taken_) --*taken_;
    }
    explicit operator bool() const { return taken_ != nullptr; }

private:
    std::atomic<std::size_t>* taken_ = nullptr;
};

class Connection : public std::enable_shared_from_this<Connection> {
public:
    // When another loop has read the beginning of a request, `input` has these bytes, and `place`
    // counts the request.
    Connection(boost::asio::ip::tcp::socket socket, const Handler& handler,
               boost::beast::flat_buffer input = {}, Place place = {});

    // Calls `closed` once, when the connection has ended. Calls `find_place` when a request begins.
    // If that returns no place, another loop has taken over the connection.
    void start(std::function<void()> closed, std::function<Place()> find_place);
    // Gives up the connection for another loop. Returns its socket and what has been read from it.
    std::pair<int, boost::beast::flat_buffer> release();
    // Closes the connection after the current answer, or at once when there is none.
    void finish();
    void close();
    const Peer& peer() const { return peer_; }
    // Returns whether the client has been silent for too long. When the server is crowded, it
    // gets much less time.
    bool is_overdue(core::SteadyTime now, const ServerLimits& limits, bool crowded) const;

private:
    class RequestBody;

    // Collects the parts of a request that Beast has parsed.
    class Parser : public boost::beast::http::basic_parser<true> {
    public:
        Parser();
        Request request;
        bool http_1_0 = false;
        bool wants_head_only = false;
        std::string body;  // the part of the body that has arrived but was not read yet

    private:
        using error_code = boost::beast::error_code;
        using string_view = boost::beast::string_view;
        void on_request_impl(boost::beast::http::verb, string_view method, string_view target,
                             int version, error_code&) override;
        void on_field_impl(boost::beast::http::field, string_view name, string_view value,
                           error_code& error) override;
        std::size_t on_body_impl(string_view data, error_code&) override;
        std::size_t on_chunk_body_impl(std::uint64_t, string_view data, error_code&) override;
        void on_response_impl(int, string_view, int, error_code&) override {}
        void on_header_impl(error_code&) override {}
        void on_body_init_impl(const boost::optional<std::uint64_t>&, error_code&) override {}
        void on_chunk_header_impl(std::uint64_t, string_view, error_code&) override {}
        void on_finish_impl(error_code&) override {}
    };

    // Says how the client can tell where the answer ends.
    enum class Framing { NoBody, Length, Chunks, Close };

    // Says what the client must send next.
    enum class Due { Nothing, Request, Head, Body };

    Task<void> serve();
    Task<bool> read_head();
    Task<core::Result<std::string>> read_body();
    Task<Response> ask_handler();
    Task<bool> answer(Response response);
    Task<bool> send_body(Body& body, Framing framing);
    Task<void> let_client_finish();

    Framing write_head(const Response& response);
    void drop_unwanted_body();
    bool skip_empty_lines();
    boost::beast::error_code parse();

    // The next functions read from the client.
    void expect(Due due);
    Task<bool> more();
    void watch();
    void on_readable();
    void receive();

    // Sends `output_` and then `piece`. Returns false when the client has left.
    Task<bool> flush(std::string_view piece = {});

    boost::asio::ip::tcp::socket socket_;
    const Peer peer_;
    const Handler& handler_;
    std::function<void()> closed_;
    std::function<Place()> find_place_;
    Place place_;

    boost::beast::flat_buffer input_;
    bool watching_ = false;
    bool input_ended_ = false;
    Gate arrived_;

    std::string output_;
    Gate writable_;

    std::optional<Parser> parser_;
    RequestBody* request_body_ = nullptr;  // null when no one can read the body any more
    bool must_ask_for_body_ = false;
    Due due_ = Due::Nothing;
    core::SteadyTime due_since_;
    bool last_ = false;  // true when the connection closes after this answer

    std::optional<Job<void>> job_;
};

}  // namespace ravo::net
