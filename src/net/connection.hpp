// One client's connection: HTTP/1.1 from accept to close. For net/ alone.
//
// One task reads a request, has it answered, sends the answer and starts again. Input is always
// watched, also while an answer is made, so a client that leaves is noticed at once; then the task
// is dropped where it waits, and with it the handler, the body and the upstream calls in it.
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

// A request's place among those that a loop is busy with.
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
    // A connection on which a request has begun comes with its bytes and its place.
    Connection(boost::asio::ip::tcp::socket socket, const Handler& handler,
               boost::beast::flat_buffer input = {}, Place place = {});

    // `closed` is called once, when nothing of the connection runs any more. `find_place` is called
    // when a request begins; without a place, the connection has been released for another loop.
    void start(std::function<void()> closed, std::function<Place()> find_place);
    // The socket, and what has been read from it.
    std::pair<int, boost::beast::flat_buffer> release();
    // Ends after the answer that it is in, at once if there is none.
    void finish();
    void close();
    const Peer& peer() const { return peer_; }
    // Whether the client has been silent for too long. In a crowd, a moment is.
    bool is_overdue(core::SteadyTime now, const ServerLimits& limits, bool crowded) const;

private:
    class RequestBody;

    // Collects what Beast finds in a request.
    class Parser : public boost::beast::http::basic_parser<true> {
    public:
        Parser();
        Request request;
        bool http_1_0 = false;
        bool wants_head_only = false;
        std::string body;  // what has come of it and was not handed on yet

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

    // How the client learns where the answer ends.
    enum class Framing { NoBody, Length, Chunks, Close };

    // What the client has to send next.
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

    // Input.
    void expect(Due due);
    Task<bool> more();
    void watch();
    void on_readable();
    void receive();

    // Sends `output_`, then `piece`. False when the client is gone.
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
    RequestBody* request_body_ = nullptr;  // while it may still be read
    bool must_ask_for_body_ = false;
    Due due_ = Due::Nothing;
    core::SteadyTime due_since_;
    bool last_ = false;  // the answer after which the connection ends

    std::optional<Job<void>> job_;
};

}  // namespace ravo::net
