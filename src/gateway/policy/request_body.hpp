// What a client asks, read once and sent to any number of upstreams, a little different each time.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"

namespace ravo::policy {

class RequestBody {
public:
    explicit RequestBody(std::string text);
    explicit RequestBody(json::value json);

    // When the client sent no JSON, its bytes go on as they came, and `json` is null.
    bool is_json() const { return is_json_; }
    const json::value& json() const { return *tree_->json; }
    std::string text() const {
        return is_json_ && text_.empty() ? core::write_sorted(json()) : text_;
    }

    // For changes that all upstreams see. `change` takes the JSON and tells whether it changed it.
    template <class Change>
    bool edit(Change&& change) {
        if (!is_json_ || !change(*tree_->json)) return false;
        text_.clear();
        return true;
    }

private:
    friend class RequestEdit;
    // Long conversations are thousands of small values. They get their memory in few large pieces
    // and give it back at once.
    struct Tree {
        explicit Tree(std::size_t size) : memory(size) {}
        json::monotonic_resource memory;
        std::optional<json::value> json;
    };

    std::string text_;      // empty when only the JSON counts
    std::size_t size_ = 0;  // of what the client sent
    bool is_json_ = true;
    std::unique_ptr<Tree> tree_;
};

// The body for one upstream. Only members at the top differ, so nothing large is copied. What is no
// JSON object can't be edited and stays as it is.
class RequestEdit {
public:
    // The body must outlive the edit.
    explicit RequestEdit(const RequestBody& body) : body_(body), object_(body.json().if_object()) {}

    bool possible() const { return object_ != nullptr; }
    const json::value* find(std::string_view key) const;
    void set(std::string_view key, json::value value);
    std::string text() const;

private:
    const RequestBody& body_;
    const json::object* object_;
    json::object changed_;
};

}  // namespace ravo::policy
