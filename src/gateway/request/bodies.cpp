#include "gateway/request/bodies.hpp"

#include <cstring>

#include "core/text.hpp"
#include "gateway/protocol/model_rewriter.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::gateway {
namespace {

class Replay : public net::Body {
public:
    Replay(std::vector<std::string> pieces, net::BodyPtr rest)
        : pieces_(std::move(pieces)), rest_(std::move(rest)) {}

    net::Task<core::Result<std::string>> next() override {
        if (next_ < pieces_.size()) co_return std::move(pieces_[next_++]);
        if (!rest_) co_return std::string();
        auto piece = co_await rest_->next();
        co_return piece;
    }

private:
    std::vector<std::string> pieces_;
    std::size_t next_ = 0;
    net::BodyPtr rest_;
};

class Broken : public net::Body {
public:
    explicit Broken(core::Error error) : error_(std::move(error)) {}
    net::Task<core::Result<std::string>> next() override { co_return error_; }

private:
    const core::Error error_;
};

class Limited : public net::Body {
public:
    explicit Limited(net::BodyPtr body) : body_(std::move(body)) {}

    net::Task<core::Result<std::string>> next() override {
        auto piece = co_await body_->next();
        if (!piece) co_return piece;
        const char* const end = piece->data() + piece->size();
        const void* const line_end = ::memrchr(piece->data(), '\n', piece->size());
        line_ = line_end ? end - static_cast<const char*>(line_end) - 1 : line_ + piece->size();
        all_ += piece->size();
        if (line_ > protocol::kLongestLine || all_ > kLongestAnswer)
            co_return core::Error{"上游回复过长"};
        co_return piece;
    }
    std::optional<std::uint64_t> length() const override { return body_->length(); }

private:
    // A stream needs many more bytes for the same answer than a JSON document.
    static constexpr std::size_t kLongestAnswer = 2 * protocol::kLongestLine;

    net::BodyPtr body_;
    std::size_t line_ = 0;  // length of its latest line so far
    std::size_t all_ = 0;
};

class Converted : public net::Body {
public:
    Converted(net::BodyPtr body, Converter converter)
        : body_(std::move(body)), converter_(std::move(converter)) {}

    net::Task<core::Result<std::string>> next() override {
        while (!ended_) {
            auto piece = co_await body_->next();
            if (piece && !piece->empty()) {
                std::string converted = converter_.feed(*piece);
                if (!converted.empty()) co_return converted;
                continue;
            }
            ended_ = true;
            if (piece) co_return converter_.finish(nullptr);
            const core::Error broken = piece.error();
            co_return converter_.finish(&broken);
        }
        co_return std::string();
    }

private:
    net::BodyPtr body_;
    Converter converter_;
    bool ended_ = false;
};

class Watched : public net::Body {
public:
    Watched(net::BodyPtr answer, bool is_events, std::function<bool(std::string_view)> is_wanted,
            std::function<void(const json::value&)> see)
        : answer_(std::move(answer)),
          is_events_(is_events),
          is_wanted_(std::move(is_wanted)),
          see_(std::move(see)) {}

    net::Task<core::Result<std::string>> next() override {
        auto piece = co_await answer_->next();
        if (!piece) co_return piece;
        if (!is_events_) {
            whole_ += *piece;
            if (piece->empty()) read(std::exchange(whole_, {}));
            co_return piece;
        }
        for (const auto& line : lines_.push(*piece)) read(protocol::data_of_line(line));
        if (piece->empty()) read(protocol::data_of_line(lines_.take_rest()));
        co_return piece;
    }

private:
    void read(std::string_view document) const {
        if (!is_wanted_(document)) return;
        if (const auto json = core::parse_json(document)) see_(*json);
    }

    const net::BodyPtr answer_;
    const bool is_events_;
    const std::function<bool(std::string_view)> is_wanted_;
    const std::function<void(const json::value&)> see_;
    protocol::SseLineParser lines_;
    std::string whole_;
};

}  // namespace

net::BodyPtr replay(std::vector<std::string> pieces, net::BodyPtr rest) {
    return std::make_unique<Replay>(std::move(pieces), std::move(rest));
}

net::BodyPtr broken_body(core::Error error) {
    return std::make_unique<Broken>(std::move(error));
}

net::BodyPtr limit_answer(net::BodyPtr answer) {
    return std::make_unique<Limited>(std::move(answer));
}

net::BodyPtr convert(net::BodyPtr body, Converter converter) {
    return std::make_unique<Converted>(std::move(body), std::move(converter));
}

net::BodyPtr watch_documents(net::BodyPtr answer, bool is_events, std::string_view words,
                             std::function<void(const json::value&)> see) {
    const auto has_words = [words = std::string(words)](std::string_view document) {
        return core::contains(document, words);
    };
    return watch_documents(std::move(answer), is_events, has_words, std::move(see));
}

net::BodyPtr watch_documents(net::BodyPtr answer, bool is_events,
                             std::function<bool(std::string_view)> is_wanted,
                             std::function<void(const json::value&)> see) {
    return std::make_unique<Watched>(std::move(answer), is_events, std::move(is_wanted),
                                     std::move(see));
}

net::BodyPtr rename_model(net::BodyPtr answer, const std::string& model, bool hides_usage) {
    auto rewriter = std::make_shared<protocol::ModelRewriter>(model, hides_usage);
    return convert(std::move(answer),
                   {[rewriter](std::string_view piece) { return rewriter->push(piece); },
                    [rewriter](const core::Error* broken) -> core::Result<std::string> {
                        if (broken) return *broken;
                        return rewriter->finish();
                    }});
}

}  // namespace ravo::gateway
