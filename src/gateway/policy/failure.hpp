// What a failed answer of an upstream means: wait and try again, go on with another upstream, or
// tell the client.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "core/clock.hpp"

namespace ravo::policy {

enum class RetryReason { Quota, Unavailable };

// Why a request ends without an answer; protocol/notice.hpp has the words.
enum class NoticeKind {
    Quota,
    FreeExhausted,
    ContextTooLong,
    Auth,
    Credit,
    BadRequest,
    Untrusted,
    NoModel,  // none is set up
    UpstreamDown
};

// What a notice tells the user.
struct Notice {
    Notice(NoticeKind kind, std::optional<core::UtcTime> until = {}) : kind(kind), until(until) {}

    NoticeKind kind;
    std::optional<core::UtcTime> until;  // from then on, the upstream wants to answer again
};

struct Retryable {
    std::chrono::nanoseconds retry_after;
    RetryReason reason;
    bool is_named = false;  // the upstream named the time; otherwise it is a guess

    bool operator==(const Retryable&) const = default;
};
struct Switch {                          // this upstream can't serve the request, another one may
    std::optional<NoticeKind> reason{};  // worth telling when no other one does

    bool operator==(const Switch&) const = default;
};
struct Terminal {  // no upstream will do better
    NoticeKind kind;

    bool operator==(const Terminal&) const = default;
};
using FailureClass = std::variant<Retryable, Switch, Terminal>;

// Everything that breaks off without a status: no connection, no answer in time, a body cut short.
inline constexpr Retryable kNoAnswer{std::chrono::seconds(2), RetryReason::Unavailable};
// The upstream's certificate won't be better in a minute.
inline constexpr Switch kUntrusted{NoticeKind::Untrusted};

struct FailedAnswer {
    int status = 0;
    std::string_view body = {};
    std::string_view retry_after = {};  // the header, empty when there is none
    bool free_route = false;            // the upstream is one of the built-in free routes
};
FailureClass classify_http(const FailedAnswer& answer, const core::Clock& clock);

// Whether a refusal, in lower case, says that the conversation is longer than the model can read.
bool is_about_context_length(std::string_view refusal);

// How long the upstream asks us to wait: by its header (seconds or a date), else by its body.
std::optional<std::chrono::nanoseconds> retry_after_hint(std::string_view header,
                                                         std::string_view body,
                                                         const core::Clock& clock);

// "Terminal(Auth)", "Retryable { retry_after: 2s, reason: Quota }": the error text under which a
// strategy box remembers the failure of a member.
std::string describe(const FailureClass& failure);

}  // namespace ravo::policy
