// Errors of upstreams: the wait that they ask for, and the form that they want requests to have.
// The first line is the header, the rest is the body.
#include "core/text.hpp"
#include "fuzz.hpp"
#include "gateway/policy/error_hint.hpp"
#include "gateway/policy/failure.hpp"
#include "gateway/policy/retry_after.hpp"
#include "gateway/protocol/dialect.hpp"
#include "gateway/protocol/messages_answer.hpp"
#include "gateway/protocol/refusal_text.hpp"

using namespace ravo;

void ravo::fuzz(std::string_view input) {
    // Without a newline, find gives npos and min makes it the size: all of the input is the header
    // and the body is empty. With "5\nab" the header is "5" and the body is "\nab", newline
    // included.
    const auto end = std::min(input.find('\n'), input.size());
    const std::string_view header = input.substr(0, end), body = input.substr(end);

    using namespace std::chrono;
    const auto wait = policy::named_pause(429, {{"retry-after", std::string(header)}}, body,
                                          core::Clock::system());
    // Having no wait is fine, and so is a wait of zero.
    require(!wait || *wait >= nanoseconds(0), "a wait that is over before it begins", header);

    // The calls below get converted text, so bad UTF-8 in a hint can't simply come from the input.
    // named_pause above gets the raw bytes.
    const std::string text = core::to_utf8(body);
    for (const int status : {200, 400, 401, 429, 500, 503}) {
        const auto failure = policy::failure_of(status, text);
        policy::describe(policy::classify(failure));
        require(core::is_utf8(policy::explain(failure)), "a hint that is no UTF-8", text);
    }
    protocol::messages_error_body(text);

    static const protocol::RequestBody sent(std::string(
        R"({"max_tokens":9000,"messages":[{"content":"hi","role":"user"}],"metadata":{},"top_k":1})"));
    const std::string words = protocol::without_quotations(protocol::own_words(text), sent.text());
    for (const auto& dialect :
         protocol::dialects_after({}, policy::failure_of(400, words), sent.json())) {
        // The search starts from an empty dialect, so another empty one would send the same
        // request again.
        require(dialect != protocol::Dialect(), "the same form again", text);
        // Each dialect edits the request as it was sent, not the result of the dialect before it.
        protocol::RequestEdit edit(sent);
        protocol::apply_dialect(edit, dialect);
        require(core::contains(edit.text(), "\"hi\""), "the question is lost", edit.text());
    }
}
