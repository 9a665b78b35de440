#include "gateway/request/given_items.hpp"

#include "gateway/protocol/responses_items.hpp"
#include "gateway/request/bodies.hpp"
#include "gateway/request/request.hpp"

namespace ravo::gateway {

using core::as_text;

std::size_t GivenItems::Item::bytes() const {
    constexpr std::size_t kAround = 256;  // each item needs this much more memory than its text
    return text.size() + id.size() + kAround;
}

void GivenItems::Shelf::drop(std::list<Item>::iterator item) {
    bytes -= item->bytes();
    by_id.erase(item->id);
    items.erase(item);
}

void GivenItems::keep(const std::string& client, const json::value& item) {
    const std::string id(as_text(core::find(&item, "id")).value_or(""));
    if (id.empty()) return;
    Shelf& shelf = shelves_[client];
    if (const auto old = shelf.by_id.find(id); old != shelf.by_id.end()) shelf.drop(old->second);
    Item given{id, core::write_sorted(item)};
    if (given.bytes() > most_bytes_) return;  // it would take the place of all others
    shelf.items.push_front(std::move(given));
    shelf.by_id[shelf.items.front().id] = shelf.items.begin();
    shelf.bytes += shelf.items.front().bytes();
    while (shelf.bytes > most_bytes_) shelf.drop(std::prev(shelf.items.end()));
}

json::value GivenItems::find(const std::string& client, const std::string& id) {
    const auto known = shelves_.find(client);
    if (known == shelves_.end()) return nullptr;
    Shelf& shelf = known->second;
    const auto item = shelf.by_id.find(id);
    if (item == shelf.by_id.end()) return nullptr;
    shelf.items.splice(shelf.items.begin(), shelf.items, item->second);
    return core::parse_json(item->second->text).value();
}

net::BodyPtr keep_given_items(net::BodyPtr answer, const ProxyRequest& request) {
    const json::value* store = core::find(&request.body.json(), "store");
    if (store && store->is_bool() && !store->get_bool()) return answer;
    const auto keep = [&given = request.state.given_items,
                       client = request.client.key.value_or("")](const json::value* item) {
        // Some vendors support Responses themselves. They know the items that they made.
        if (!protocol::is_own_item(as_text(core::find(item, "id")).value_or(""))) return;
        given.write([&](GivenItems& items) { items.keep(client, *item); });
    };
    if (request.wants_stream)
        return watch_documents(
            std::move(answer), true, "\"response.output_item.done\"",
            [keep](const json::value& event) { keep(core::find(&event, "item")); });
    return watch_documents(std::move(answer), false, "\"output\"",
                           [keep](const json::value& whole) {
                               const auto* output = core::as_array(core::find(&whole, "output"));
                               for (std::size_t i = 0; output && i < output->size(); ++i)
                                   keep(&(*output)[i]);
                           });
}

std::optional<std::string> put_in_given_items(ProxyRequest& request) {
    std::optional<std::string> unknown;
    const std::string client = request.client.key.value_or("");
    request.body.edit([&](json::value& body) {
        json::value* input = core::find(&body, "input");
        auto* items = input ? input->if_array() : nullptr;
        bool changed = false;
        for (std::size_t i = 0; items && i < items->size(); ++i) {
            if (as_text(core::find(&(*items)[i], "type")) != "item_reference") continue;
            const std::string id(as_text(core::find(&(*items)[i], "id")).value_or(""));
            json::value item = request.state.given_items.write(
                [&](GivenItems& given) { return given.find(client, id); });
            if (item.is_null()) {
                unknown = id;
            } else {
                (*items)[i] = std::move(item);
                changed = true;
            }
        }
        return changed;
    });
    return unknown;
}

}  // namespace ravo::gateway
