#include "gateway/request/given_items.hpp"

#include "core/text.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/request/bodies.hpp"
#include "gateway/request/request.hpp"

namespace ravo::gateway {
namespace {

using core::as_text;

// Reads the items of a stream one after the other, or those of a whole answer at its end.
class ItemReader {
public:
    explicit ItemReader(const ProxyRequest& request)
        : items_(request.state.given_items),
          client_(request.client.key.value_or("")),
          is_stream_(request.wants_stream) {}

    void read(std::string_view piece) {
        if (!is_stream_) {
            whole_ += piece;
            return;
        }
        for (const auto& line : lines_.push(piece)) {
            if (!core::contains(line, "\"response.output_item.done\"")) continue;
            const auto event = core::parse_json(protocol::data_of_line(line));
            if (event) keep(core::find(&*event, "item"));
        }
    }
    void end() {
        const auto answer = core::parse_json(whole_);
        const auto* output = answer ? core::as_array(core::find(&*answer, "output")) : nullptr;
        for (std::size_t i = 0; output && i < output->size(); ++i) keep(&(*output)[i]);
    }

private:
    void keep(const json::value* item) {
        // Some vendors answer Responses themselves, and then know their own items.
        if (!protocol::is_own_item(as_text(core::find(item, "id")).value_or(""))) return;
        items_.write([&](GivenItems& items) { items.keep(client_, *item); });
    }

    core::Guarded<GivenItems>& items_;
    const std::string client_;
    const bool is_stream_;
    protocol::SseLineParser lines_;
    std::string whole_;
};

}  // namespace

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
    Shelf& shelf = shelves_[client];
    if (id.empty()) return;
    if (const auto old = shelf.by_id.find(id); old != shelf.by_id.end()) shelf.drop(old->second);
    shelf.items.push_front({id, core::write_sorted(item)});
    shelf.by_id[shelf.items.front().id] = shelf.items.begin();
    shelf.bytes += shelf.items.front().bytes();
    while (shelf.bytes > most_bytes_) shelf.drop(std::prev(shelf.items.end()));
}

json::value GivenItems::find(const std::string& client, const std::string& id) {
    Shelf& shelf = shelves_[client];
    const auto item = shelf.by_id.find(id);
    if (item == shelf.by_id.end()) return nullptr;
    shelf.items.splice(shelf.items.begin(), shelf.items, item->second);
    return core::parse_json(item->second->text).value();
}

net::BodyPtr keep_given_items(net::BodyPtr answer, const ProxyRequest& request) {
    const json::value* store = core::find(&request.body.json(), "store");
    if (store && store->is_bool() && !store->get_bool()) return answer;
    const auto reader = std::make_shared<ItemReader>(request);
    return convert(std::move(answer), {[reader](std::string_view piece) {
                                           reader->read(piece);
                                           return std::string(piece);
                                       },
                                       [reader](const core::Error* broken) {
                                           if (broken) return core::Result<std::string>(*broken);
                                           reader->end();
                                           return core::Result<std::string>("");
                                       }});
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
