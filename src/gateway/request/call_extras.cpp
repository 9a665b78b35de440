#include "gateway/request/call_extras.hpp"

#include "gateway/protocol/tool_calls.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {
namespace {

constexpr std::string_view kExtra = "extra_content";

std::string maker_of(const settings::ProviderConfig& provider) {
    return provider.id + " " + provider.model_name;
}

}  // namespace

net::BodyPtr keep_call_extras(net::BodyPtr answer, bool is_events, GatewayState& state,
                              const settings::ProviderConfig& provider) {
    const auto keep = [&kept = state.call_extras,
                       maker = maker_of(provider)](const json::value& document) {
        const json::value* choice = protocol::first_choice(document);
        for (const char* place : {"delta", "message"}) {
            const auto* calls = core::as_array(core::find(choice, place, "tool_calls"));
            for (std::size_t i = 0; calls && i < calls->size(); ++i) {
                const json::value* extra = core::find(&(*calls)[i], kExtra);
                if (!extra) continue;
                const auto id = core::as_text(core::find(&(*calls)[i], "id")).value_or("");
                kept.write([&](GivenItems& items) {
                    items.keep(maker, json::object{{"id", id}, {kExtra, *extra}});
                });
            }
        }
    };
    return watch_documents(std::move(answer), is_events, kExtra, keep);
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
