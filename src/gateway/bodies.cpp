#include "gateway/bodies.hpp"

#include "gateway/protocol/model_rewriter.hpp"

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

}  // namespace

net::BodyPtr replay(std::vector<std::string> pieces, net::BodyPtr rest) {
    return std::make_unique<Replay>(std::move(pieces), std::move(rest));
}

net::BodyPtr convert(net::BodyPtr body, Converter converter) {
    return std::make_unique<Converted>(std::move(body), std::move(converter));
}

net::BodyPtr rename_model(net::BodyPtr answer, const std::string& model) {
    auto rewriter = std::make_shared<protocol::ModelRewriter>(model);
    return convert(std::move(answer),
                   {[rewriter](std::string_view piece) { return rewriter->push(piece); },
                    [rewriter](const core::Error* broken) -> core::Result<std::string> {
                        if (broken) return *broken;
                        return rewriter->finish();
                    }});
}

}  // namespace ravo::gateway
