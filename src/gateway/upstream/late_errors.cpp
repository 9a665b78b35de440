#include "gateway/upstream/late_errors.hpp"

#include <optional>
#include <utility>

#include "core/text.hpp"
#include "gateway/protocol/first_word.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::gateway {
namespace {

// Parts of an answer are no errors. A short key such as "ollama" may also be a word in them.
bool may_be_error(std::string_view line) {
    const auto word = protocol::first_word_in(protocol::data_of_line(line));
    return word == protocol::FirstWord::Error ||
           (word == protocol::FirstWord::NotYet && !core::contains(line, "\"choices\""));
}

class MaskedErrors : public net::Body {
public:
    MaskedErrors(net::BodyPtr events, std::string key)
        : events_(std::move(events)), key_(std::move(key)) {}

    net::Task<core::Result<std::string>> next() override {
        while (!end_) {
            auto piece = co_await events_->next();
            if (!piece || piece->empty()) {
                end_ = std::move(piece);
                break;
            }
            const auto line_end = piece->rfind('\n');
            if (line_end == std::string::npos) {
                line_ += *piece;
                continue;
            }
            std::string lines = std::exchange(line_, piece->substr(line_end + 1));
            lines.append(*piece, 0, line_end + 1);
            co_return masked(std::move(lines));
        }
        if (!line_.empty()) co_return masked(std::exchange(line_, {}));
        co_return *end_;
    }

private:
    std::string masked(std::string lines) const {
        if (!core::contains(lines, key_)) return lines;
        std::string out;
        for (const auto& line : core::split(lines, '\n')) {
            std::string text(line);
            out += may_be_error(line) ? core::mask_secret_in(std::move(text), key_) : text;
            out += '\n';
        }
        out.pop_back();
        return out;
    }

    const net::BodyPtr events_;
    const std::string key_;
    std::string line_;  // the line that is not complete yet
    std::optional<core::Result<std::string>> end_;
};

}  // namespace

net::BodyPtr mask_late_errors(net::BodyPtr events, std::string key) {
    key = core::trim(key);
    if (key.empty()) return events;
    return std::make_unique<MaskedErrors>(std::move(events), std::move(key));
}

}  // namespace ravo::gateway
