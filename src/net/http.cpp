#include "net/http.hpp"

#include <arpa/inet.h>

#include <algorithm>
#include <utility>

#include "core/text.hpp"

namespace ravo::net {

namespace {

constexpr std::uint64_t kMostReserved = 16 * 1024 * 1024;

class TextBody : public Body {
public:
    explicit TextBody(std::string text) : text_(std::move(text)) {}

    Task<core::Result<std::string>> next() override { co_return std::exchange(text_, {}); }
    std::optional<std::uint64_t> length() const override { return text_.size(); }

private:
    std::string text_;
};

}  // namespace

const std::string* Headers::find(std::string_view name) const {
    for (const auto& [known, value] : list_)
        if (core::equal_ignoring_case(known, name)) return &value;
    return nullptr;
}

std::string_view Headers::get(std::string_view name) const {
    const auto* value = find(name);
    return value ? std::string_view(*value) : std::string_view();
}

void Headers::add(std::string name, std::string value) {
    list_.emplace_back(std::move(name), std::move(value));
}

void Headers::set(std::string_view name, std::string value) {
    remove(name);
    list_.emplace_back(name, std::move(value));
}

void Headers::remove(std::string_view name) {
    std::erase_if(
        list_, [&](const auto& header) { return core::equal_ignoring_case(header.first, name); });
}

bool is_header_name(std::string_view name) {
    const auto is_common = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '-';
    };
    return !name.empty() && std::all_of(name.begin(), name.end(), [&](char c) {
        return is_common(c) || core::contains("!#$%&'*+.^_`|~", {&c, 1});
    });
}

bool is_header_value(std::string_view value) {
    return std::none_of(value.begin(), value.end(),
                        [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7f; });
}

bool is_ip_address(const std::string& host) {
    in6_addr address;
    if (host.starts_with('[') && host.ends_with(']'))
        return inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &address) == 1;
    return inet_pton(AF_INET, host.c_str(), &address) == 1;
}

BodyPtr text_body(std::string text) {
    return std::make_unique<TextBody>(std::move(text));
}

Task<core::Result<std::string>> read_all(Body& body) {
    std::string text;
    for (;;) {
        auto piece = co_await body.next();
        if (!piece) co_return piece;
        if (piece->empty()) co_return text;
        if (!text.empty()) {
            text += *piece;
            continue;
        }
        text = std::move(*piece);
        // The other side may announce any length, so only a part of it is reserved.
        if (const auto length = body.length())
            text.reserve(std::min<std::uint64_t>(*length, kMostReserved));
    }
}

Task<std::string> read_beginning(Body& body, std::size_t most) {
    std::string text;
    while (text.size() < most) {
        const auto piece = co_await body.next();
        if (!piece || piece->empty()) break;
        text += *piece;
    }
    text.resize(std::min(text.size(), most));
    co_return text;
}

Response text_response(int status, std::string_view content_type, std::string text) {
    return {status, {{"content-type", std::string(content_type)}}, text_body(std::move(text))};
}

Task<Response> at_once(Response response) {
    co_return response;
}

}  // namespace ravo::net
