// Requests, answers and their bodies, the same for clients of ours and for upstreams.
//
// A body is an object with one operation, "next piece"; dropping it ends the work behind it.
// Each change to an answer on its way (holding, counting, renaming, converting) is a body wrapped
// around another body, and can be tested without a socket.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/error.hpp"
#include "net/task.hpp"

namespace ravo::net {

// Names are compared without regard to case; order is kept.
class Headers {
public:
    Headers() = default;
    Headers(std::initializer_list<std::pair<std::string, std::string>> list) : list_(list) {}

    const std::string* find(std::string_view name) const;  // the first of that name
    std::string_view get(std::string_view name) const;     // empty when there is none
    bool has(std::string_view name) const { return find(name) != nullptr; }
    void add(std::string name, std::string value);
    void set(std::string_view name, std::string value);  // in place of all of that name
    void remove(std::string_view name);

    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }

private:
    std::vector<std::pair<std::string, std::string>> list_;
};

// What may stand in a head without changing what follows it.
bool is_header_name(std::string_view name);
bool is_header_value(std::string_view value);

// Whether an address is written as numbers, and not as a name; those of IPv6 in brackets.
bool is_ip_address(const std::string& host);

class Body {
public:
    virtual ~Body() = default;
    // The next piece; an empty text is the end. A failure means that the body broke off.
    // One call at a time.
    virtual Task<core::Result<std::string>> next() = 0;
    // Known in advance for whole texts; then it is announced to the other side.
    virtual std::optional<std::uint64_t> length() const { return std::nullopt; }
};
using BodyPtr = std::unique_ptr<Body>;

// A text that is sent several times, without a copy for each.
using SharedText = std::shared_ptr<const std::string>;
inline SharedText share(std::string text) {
    return std::make_shared<const std::string>(std::move(text));
}

BodyPtr text_body(std::string text);
// The pieces one by one, for replaying what was held.
BodyPtr pieces_body(std::vector<std::string> pieces);
// Takes a body to its end.
Task<core::Result<std::string>> read_all(Body& body);
// No more than `most` bytes of it, and what there is of one that breaks off.
Task<std::string> read_beginning(Body& body, std::size_t most);

struct Peer {
    std::string address = {};
    bool loopback = false;
};

struct Request {
    Request() = default;

    std::string method = "GET";
    std::string path = "/";  // as sent, without the query
    std::string query;       // "?" and what follows, or empty
    Headers headers;
    std::optional<Peer> peer;
    BodyPtr body = text_body({});
};

// A header "connection: close" ends the connection behind the answer.
struct Response {
    Response() = default;
    explicit Response(int status) : status(status) {}
    Response(int status, Headers headers, BodyPtr body = text_body({}))
        : status(status), headers(std::move(headers)), body(std::move(body)) {}

    int status = 200;
    Headers headers;
    BodyPtr body = text_body({});
};

Response text_response(int status, std::string_view content_type, std::string text);
// For handlers that have nothing to wait for.
Task<Response> at_once(Response response);

// Called on the connection's loop; the handler outlives its tasks, so they may use what it
// captured. The head goes out as soon as the handler returns; work that takes long belongs into the
// body.
using Handler = std::function<Task<Response>(Request)>;

}  // namespace ravo::net
