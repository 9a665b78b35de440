// Bodies around an upstream's body: what was read ahead is put back, and one protocol becomes
// another, while the answer passes by.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "net/http.hpp"

namespace ravo::gateway {

// These pieces, then what still comes. `rest` may be null.
net::BodyPtr replay(std::vector<std::string> pieces, net::BodyPtr rest);

// Breaks off at once.
net::BodyPtr broken_body(core::Error error);

// The same bytes, as long as they can be the answer of a model. One that has no end breaks off,
// because holding or converting it would take all memory.
net::BodyPtr limit_answer(net::BodyPtr answer);

// A body that passes through a converter: `feed` turns each piece into what the client gets, and
// `finish` says what is left when the upstream has ended or broken off.
struct Converter {
    std::function<std::string(std::string_view)> feed;
    std::function<core::Result<std::string>(const core::Error* broken)> finish;
};
net::BodyPtr convert(net::BodyPtr body, Converter converter);

// The same for a stream of protocol/, which knows whether it is whole: one that broke off behind
// its last word has lost nothing.
template <class Stream>
net::BodyPtr convert(net::BodyPtr body, std::shared_ptr<Stream> stream) {
    return convert(std::move(body),
                   {[stream](std::string_view piece) { return stream->feed(piece); },
                    [stream](const core::Error* broken) -> core::Result<std::string> {
                        auto rest = stream->finish();
                        if (!rest && broken) return *broken;
                        return rest;
                    }});
}

// Replaces the upstream's name for the model by the client's. With `hides_usage`, an event that
// only tells the usage is left out.
net::BodyPtr rename_model(net::BodyPtr answer, const std::string& model, bool hides_usage = false);

}  // namespace ravo::gateway
