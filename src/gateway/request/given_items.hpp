// What the gateway has said lately in answers of Responses.
//
// Clients that let a vendor store answers refer to an item by its id in place of sending it again.
// No vendor knows the items that the gateway made, so it remembers them for a while.
//
// call_extras.hpp remembers calls in the same way: a model takes the place of the client.
#pragma once

#include <list>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "net/http.hpp"

namespace ravo::gateway {

struct ProxyRequest;

class GivenItems {
public:
    explicit GivenItems(std::size_t most_bytes = 8 * 1024 * 1024) : most_bytes_(most_bytes) {}

    // `client` is the key of the client that got the item; no other one can ask for it.
    void keep(const std::string& client, const json::value& item);
    bool has_any(const std::string& client) const { return shelves_.contains(client); }
    // Null when it was never given or is forgotten by now. What is asked for stays longest.
    json::value find(const std::string& client, const std::string& id);

private:
    struct Item {
        std::string id;
        std::string text;

        std::size_t bytes() const;  // that it takes
    };
    struct Shelf {
        std::list<Item> items;  // the latest first
        std::map<std::string_view, std::list<Item>::iterator> by_id;
        std::size_t bytes = 0;

        void drop(std::list<Item>::iterator item);
    };
    std::size_t most_bytes_;  // for each client
    std::map<std::string, Shelf> shelves_;
};

// The same answer, whose items are kept while it passes by.
net::BodyPtr keep_given_items(net::BodyPtr answer, const ProxyRequest& request);

// Puts items in place of the references to them. Returns the id of one that is not known.
std::optional<std::string> put_in_given_items(ProxyRequest& request);

}  // namespace ravo::gateway
