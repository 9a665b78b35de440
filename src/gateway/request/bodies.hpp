// Bodies that are made from an upstream's body. They put back what was read ahead, or convert the
// answer into another protocol while it arrives.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/json.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

// Returns a body with these pieces, followed by `rest`, which may be null.
net::BodyPtr replay(std::vector<std::string> pieces, net::BodyPtr rest);

// Returns a body that fails at once.
net::BodyPtr broken_body(core::Error error);

// Returns the same bytes, but fails when they are too many for a model's answer. Holding or
// converting an endless answer would take all memory.
net::BodyPtr limit_answer(net::BodyPtr answer);

// Converts a body while it arrives. `feed` converts one piece. `finish` returns the rest when the
// upstream has ended or broken off.
struct Converter {
    std::function<std::string(std::string_view)> feed;
    std::function<core::Result<std::string>(const core::Error* broken)> finish;
};
net::BodyPtr convert(net::BodyPtr body, Converter converter);

// Converts with a stream from protocol/, which knows when the answer is complete. If the upstream
// breaks off after that, nothing is lost.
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

// Returns the same bytes. Calls `see` with every JSON document that contains `words`: with events
// as they arrive, or with a whole answer at its end. Other documents are not parsed.
net::BodyPtr watch_documents(net::BodyPtr answer, bool is_events, std::string_view words,
                             std::function<void(const json::value&)> see);
// Calls `see` only with documents for whose text `is_wanted` returns true.
net::BodyPtr watch_documents(net::BodyPtr answer, bool is_events,
                             std::function<bool(std::string_view)> is_wanted,
                             std::function<void(const json::value&)> see);

// Replaces the upstream's name for the model with the client's name. With `hides_usage`, events
// that only contain the usage are left out.
net::BodyPtr rename_model(net::BodyPtr answer, const std::string& model, bool hides_usage = false);

}  // namespace ravo::gateway
