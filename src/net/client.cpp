#include "net/client.hpp"

#include <algorithm>
#include <cstdlib>

#include "core/text.hpp"
#include "net/job.hpp"
#include "net/loop_parts.hpp"

namespace ravo::net {

namespace {

using namespace std::chrono_literals;

constexpr auto kConnectLimit = 15s;
// The system asks a silent server whether it is still there: first after 30 seconds of silence, and
// then every 15 seconds.
constexpr long kSilentSeconds = 30, kAskEverySeconds = 15;
// The longest head of an answer. Headers that follow the body count, too.
constexpr std::size_t kLongestHead = 256 * 1024;
// libcurl sends a request in portions and returns to the loop after each portion. Larger portions
// send a long request faster.
constexpr std::size_t kUsualPortion = 64 * 1024;
constexpr long kLargePortion = 256 * 1024;
// A server may have closed a kept connection while it was idle. The next request then fails within
// this time. When it fails later, the server may have worked on the request.
constexpr auto kClosedUnseen = 1s;
// How many bytes of an answer are kept while its reader is busy. The upstream must wait with the
// rest.
constexpr std::size_t kBuffered = 256 * 1024;

core::Error failure(std::errc code, std::string_view text) {
    core::Error error{text};
    error.code = std::make_error_code(code);
    return error;
}

std::errc kind_of(CURLcode result) {
    switch (result) {
        case CURLE_OPERATION_TIMEDOUT:
            return std::errc::timed_out;
        case CURLE_URL_MALFORMAT:
            return std::errc::invalid_argument;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_PROXY:
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CIPHER:
        case CURLE_SSL_CACERT_BADFILE:
            return std::errc::connection_refused;
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_ISSUER_ERROR:
        case CURLE_SSL_INVALIDCERTSTATUS:
            return kUntrusted;
        default:
            return std::errc::connection_reset;
    }
}

// Returns the hosts that need no proxy: this machine, and those that the environment names.
const std::string& direct_hosts() {
    static const std::string hosts = [] {
        const char* named = std::getenv("no_proxy");
        if (!named) named = std::getenv("NO_PROXY");
        const std::string own = named ? named : "";
        return own == "*" ? own : "localhost,127.0.0.0/8,::1," + own;
    }();
    return hosts;
}

bool is_http(std::string_view url) {
    const std::string start = core::ascii_lower(url.substr(0, 8));
    return start.starts_with("http://") || start == "https://";
}

std::string_view without_blanks(std::string_view text) {
    text = text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
    return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};

class Exchange {
public:
    Exchange(CurlLoop& loop, Call call) : call_(std::move(call)), transfer_(loop) {}

    core::Result<void> prepare();
    Task<core::Result<Response>> head();
    Task<core::Result<std::string>> next();
    std::optional<std::uint64_t> length() const;

private:
    core::Result<void> prepare_headers();
    void prepare_method();
    core::Error failure_text() const;
    void read_head_line(std::string_view line);
    void read_encoding(std::string_view encodings);
    void watch_silence(std::chrono::nanoseconds time);
    static int on_request(void* self, char*, char*, int, int);
    static std::size_t on_head_line(char* data, std::size_t, std::size_t size, void* self);
    static std::size_t on_data(char* data, std::size_t, std::size_t size, void* self);

    Call call_;
    std::unique_ptr<curl_slist, FreeList> header_list_;
    std::array<char, CURL_ERROR_SIZE> error_text_{};

    using Clock = std::chrono::steady_clock;
    std::optional<Clock::time_point> sent_;   // when the request was last sent
    Clock::time_point heard_ = Clock::now();  // when the last byte arrived or was read
    std::optional<Timer> silence_;
    bool is_silent_ = false;  // no byte has come for the time of `silence_limit`

    int status_ = 0;
    Headers headers_;
    std::size_t head_size_ = 0;
    bool head_complete_ = false;
    bool unpacked_ = false;  // the answer was compressed, so the length in its head is wrong
    std::string received_;
    bool paused_ = false;

    CurlLoop::Transfer transfer_;  // the last member, because it uses the others until its end
};

core::Result<void> Exchange::prepare() {
    if (!is_header_name(call_.method))  // the same characters
        return failure(std::errc::invalid_argument, "invalid method");
    if (!is_http(call_.url))
        return failure(std::errc::invalid_argument, "the address is neither http nor https");
    if (auto headers = prepare_headers(); !headers) return headers;
    prepare_method();

    auto* easy = transfer_.easy;
    curl_easy_setopt(easy, CURLOPT_URL, call_.url.c_str());
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_NOPROXY, call_.direct ? "*" : direct_hosts().c_str());
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, error_text_.data());
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, &Exchange::on_head_line);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, &Exchange::on_data);
    curl_easy_setopt(easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    if (!call_.as_sent) curl_easy_setopt(easy, CURLOPT_ACCEPT_ENCODING, "");  // "": all known kinds

    curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS,
                     long(std::chrono::milliseconds(kConnectLimit).count()));
    if (call_.time_limit)
        curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS,
                         std::max(1L, long(call_.time_limit->count())));  // 0 means no limit
    curl_easy_setopt(easy, CURLOPT_PREREQDATA, this);
    curl_easy_setopt(easy, CURLOPT_PREREQFUNCTION, &Exchange::on_request);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPIDLE, kSilentSeconds);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPINTVL, kAskEverySeconds);
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    // Without this option, a call that is dropped while its host is looked up would block the loop
    // until the resolver answers.
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);
    return {};
}

core::Result<void> Exchange::prepare_headers() {
    const auto add = [&](const std::string& line) {
        if (auto* longer = curl_slist_append(header_list_.get(), line.c_str())) {
            header_list_.release();
            header_list_.reset(longer);
        }
    };
    for (const auto& [name, value] : call_.headers) {
        if (!is_header_name(name))
            return failure(std::errc::invalid_argument, "invalid header name");
        if (!is_header_value(value))
            return failure(std::errc::invalid_argument, "invalid value of header " + name);
        // libcurl writes these two headers itself, to match the body.
        if (core::equal_ignoring_case(name, "content-length") ||
            core::equal_ignoring_case(name, "transfer-encoding"))
            continue;
        add(value.empty() ? name + ";" : name + ": " + value);
    }
    // libcurl adds each of these headers unless the list contains it. A name without a value keeps
    // the header out of the request.
    for (const char* name : {"Accept", "Accept-Encoding", "Content-Type", "Expect"})
        if (!call_.headers.has(name)) add(std::string(name) + ":");
    curl_easy_setopt(transfer_.easy, CURLOPT_HTTPHEADER, header_list_.get());
    return {};
}

void Exchange::prepare_method() {
    auto* easy = transfer_.easy;
    if (call_.method == "HEAD") {
        curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
        return;
    }
    const bool usually_has_body =
        call_.method == "POST" || call_.method == "PUT" || call_.method == "PATCH";
    if (!call_.body->empty() || usually_has_body) {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(call_.body->size()));
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, call_.body->data());
        if (call_.body->size() > kUsualPortion)
            curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, kLargePortion);
    }
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, call_.method.c_str());
}

core::Error Exchange::failure_text() const {
    if (is_silent_) return failure(std::errc::timed_out, "timed out: the server has gone silent");
    auto result = transfer_.result;
    const char* text = error_text_[0] ? error_text_.data() : curl_easy_strerror(result);
    if (result == CURLE_ABORTED_BY_CALLBACK) text = curl_easy_strerror(result = CURLE_GOT_NOTHING);
    const bool hung_up =
        head_size_ == 0 &&
        (result == CURLE_GOT_NOTHING || result == CURLE_SEND_ERROR || result == CURLE_RECV_ERROR);
    return failure(hung_up ? std::errc::connection_aborted : kind_of(result), text);
}

Task<core::Result<Response>> Exchange::head() {
    transfer_.start();
    if (call_.silence_limit) watch_silence(*call_.silence_limit);
    while (!head_complete_ && !transfer_.finished && !is_silent_) co_await transfer_.changed;
    if (!head_complete_) co_return failure_text();
    // Frees the body when all of it is sent. A long conversation needs much memory, and its answer
    // may take minutes.
    curl_off_t sent = 0;
    curl_easy_getinfo(transfer_.easy, CURLINFO_SIZE_UPLOAD_T, &sent);
    if (std::uint64_t(sent) == call_.body->size()) call_.body.reset();
    co_return Response{status_, std::move(headers_), nullptr};
}

Task<core::Result<std::string>> Exchange::next() {
    while (received_.empty() && !transfer_.finished && !is_silent_) co_await transfer_.changed;
    if (received_.empty() && (is_silent_ || transfer_.result != CURLE_OK)) co_return failure_text();
    std::string piece = std::exchange(received_, {});
    heard_ = Clock::now();
    if (std::exchange(paused_, false)) curl_easy_pause(transfer_.easy, CURLPAUSE_CONT);
    co_return piece;
}

std::optional<std::uint64_t> Exchange::length() const {
    if (unpacked_) return std::nullopt;
    curl_off_t length = -1;
    curl_easy_getinfo(transfer_.easy, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    if (length < 0) return std::nullopt;
    return length;
}

// libcurl sends a request again when a kept connection ends before it brings an answer. A server
// that has worked on the request could charge for it twice. So the request is only sent again when
// the connection was closed before, or when the server never confirmed that it got the request.
int Exchange::on_request(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<Exchange*>(self);
    const auto now = Clock::now();
    const bool unconfirmed = core::contains(exchange.error_text_.data(), "timed out");
    if (exchange.sent_ && now - *exchange.sent_ > kClosedUnseen && !unconfirmed)
        return CURL_PREREQFUNC_ABORT;
    exchange.sent_ = now;
    return CURL_PREREQFUNC_OK;
}

// Ends the exchange when no byte has come for too long. Bytes that wait for a slow reader show that
// the server is not silent.
void Exchange::watch_silence(std::chrono::nanoseconds time) {
    silence_.emplace(time, [this] {
        if (transfer_.finished) return;
        if (!received_.empty()) heard_ = Clock::now();
        const auto left = *call_.silence_limit - (Clock::now() - heard_);
        if (left.count() > 0) return watch_silence(left);
        is_silent_ = true;
        transfer_.changed.open();
    });
}

std::size_t Exchange::on_head_line(char* data, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    exchange.head_size_ += size;
    exchange.heard_ = Clock::now();
    if (exchange.head_size_ > kLongestHead) return 0;  // ends the exchange
    exchange.read_head_line({data, size});
    return size;
}

void Exchange::read_head_line(std::string_view line) {
    if (head_complete_) return;  // what follows a chunked body
    line = without_blanks(line);
    if (line.starts_with("HTTP/")) {
        long status = 0;
        curl_easy_getinfo(transfer_.easy, CURLINFO_RESPONSE_CODE, &status);
        status_ = int(status);
        headers_ = {};
    } else if (line.empty()) {
        // Heads with other statuses below 200 only announce the real answer.
        head_complete_ = status_ >= 200 || status_ == 101;
        if (head_complete_ && !call_.as_sent) read_encoding(headers_.get("content-encoding"));
        if (head_complete_) transfer_.wake();
    } else if (const auto colon = line.find(':'); colon != line.npos) {
        headers_.add(std::string(line.substr(0, colon)),
                     std::string(without_blanks(line.substr(colon + 1))));
    }
}

// Reads the header "content-encoding". Some upstreams write other words into it, such as "utf-8",
// and libcurl would then report an error.
void Exchange::read_encoding(std::string_view encodings) {
    constexpr std::string_view kKnown[] = {"gzip", "x-gzip", "deflate", "br", "zstd"};
    if (encodings.empty()) return;
    unpacked_ = std::ranges::all_of(core::split(encodings, ','), [&](std::string_view encoding) {
        return std::ranges::find(kKnown, core::ascii_lower(core::trim(encoding))) !=
               std::end(kKnown);
    });
    if (!unpacked_) {
        curl_easy_setopt(transfer_.easy, CURLOPT_HTTP_CONTENT_DECODING, 0L);
        return;
    }
    headers_.remove("content-encoding");
    headers_.remove("content-length");
}

std::size_t Exchange::on_data(char* data, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    if (exchange.received_.size() >= kBuffered) {
        exchange.paused_ = true;
        return CURL_WRITEFUNC_PAUSE;
    }
    exchange.received_.append(data, size);
    exchange.heard_ = Clock::now();
    exchange.transfer_.wake();
    return size;
}

class UpstreamBody : public Body {
public:
    explicit UpstreamBody(std::unique_ptr<Exchange> exchange) : exchange_(std::move(exchange)) {}
    Task<core::Result<std::string>> next() override { return exchange_->next(); }
    std::optional<std::uint64_t> length() const override { return exchange_->length(); }

private:
    std::unique_ptr<Exchange> exchange_;
};

}  // namespace

Task<core::Result<Response>> send(Call call) {
    auto exchange = std::make_unique<Exchange>(Loop::current().parts().curl, std::move(call));
    if (auto ready = exchange->prepare(); !ready) co_return ready.error();
    auto response = co_await exchange->head();
    if (response) response->body = std::make_unique<UpstreamBody>(std::move(exchange));
    co_return response;
}

}  // namespace ravo::net
