#include "gateway/request/call_extras.hpp"

#include "core/text.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_calls.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {
namespace {

constexpr std::string_view kExtra = "extra_content";

std::string maker_of(const settings::ProviderConfig& provider) {
    return provider.id + " " + provider.model_name;
}

// Reads an event stream line by line, or a whole answer at its end.
class ExtrasReader {
public:
    ExtrasReader(bool is_events, GatewayState& state, std::string maker)
        : is_events_(is_events), kept_(state.call_extras), maker_(std::move(maker)) {}

    void read(std::string_view piece) {
        if (!is_events_) {
            whole_ += piece;
            return;
        }
        for (const auto& line : lines_.push(piece)) keep(protocol::data_of_line(line));
    }
    void end() { keep(is_events_ ? protocol::data_of_line(lines_.take_rest()) : whole_); }

private:
    void keep(std::string_view json_text) {
        if (!core::contains(json_text, kExtra)) return;
        const auto answer = core::parse_json(json_text);
        const json::value* choice = answer ? protocol::first_choice(*answer) : nullptr;
        for (const char* place : {"delta", "message"}) {
            const auto* calls = core::as_array(core::find(choice, place, "tool_calls"));
            for (std::size_t i = 0; calls && i < calls->size(); ++i) {
                const json::value* extra = core::find(&(*calls)[i], kExtra);
                if (!extra) continue;
                const auto id = core::as_text(core::find(&(*calls)[i], "id")).value_or("");
                kept_.write([&](GivenItems& kept) {
                    kept.keep(maker_, json::object{{"id", id}, {kExtra, *extra}});
                });
            }
        }
    }

    const bool is_events_;
    core::Guarded<GivenItems>& kept_;
    const std::string maker_;
    protocol::SseLineParser lines_;
    std::string whole_;
};

}  // namespace

net::BodyPtr keep_call_extras(net::BodyPtr answer, bool is_events, GatewayState& state,
                              const settings::ProviderConfig& provider) {
    const auto reader = std::make_shared<ExtrasReader>(is_events, state, maker_of(provider));
    return convert(std::move(answer), {[reader](std::string_view piece) {
                                           reader->read(piece);
                                           return std::string(piece);
                                       },
                                       [reader](const core::Error* broken) {
                                           reader->end();
                                           return broken ? core::Result<std::string>(*broken)
                                                         : core::Result<std::string>("");
                                       }});
}

void put_in_call_extras(protocol::RequestEdit& chat, GatewayState& state,
                        const settings::ProviderConfig& provider) {
    const auto* messages = core::as_array(chat.find("messages"));
    if (!messages) return;
    json::array changed;  // empty until a call has changed
    state.call_extras.write([&](GivenItems& kept) {
        const std::string maker = maker_of(provider);
        if (!kept.has_any(maker)) return;
        for (std::size_t i = 0; i < messages->size(); ++i) {
            const auto* calls = core::as_array(core::find(&(*messages)[i], "tool_calls"));
            for (std::size_t k = 0; calls && k < calls->size(); ++k) {
                const json::value& call = (*calls)[k];
                const auto id = core::as_text(core::find(&call, "id"));
                if (!id || core::find(&call, kExtra)) continue;
                const json::value made = kept.find(maker, std::string(*id));
                if (made.is_null()) continue;
                if (changed.empty()) changed = *messages;
                core::find(&changed[i], "tool_calls")->get_array()[k].get_object()[kExtra] =
                    *core::find(&made, kExtra);
            }
        }
    });
    if (!changed.empty()) chat.set("messages", std::move(changed));
}

}  // namespace ravo::gateway
