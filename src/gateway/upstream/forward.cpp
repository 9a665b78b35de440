#include "gateway/upstream/forward.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"

namespace ravo::gateway {
namespace {

constexpr std::string_view kOfTheConnection[] = {
    "connection",
    "keep-alive",
    "proxy-connection",
    "proxy-authenticate",
    "proxy-authorization",
    "te",
    "trailer",
    "transfer-encoding",
    "upgrade",
    "expect",
    "content-length",
};
constexpr std::string_view kOfTheClient[] = {
    "host", "x-api-key", "authorization", "anthropic-beta", "anthropic-version", "accept-encoding",
};
constexpr std::string_view kNotForRules[] = {
    "x-api-key",
    "authorization",
    "anthropic-beta",
    "anthropic-version",
};

template <class List>
bool is_in(const List& list, std::string_view name) {
    return std::any_of(std::begin(list), std::end(list), [&](std::string_view known) {
        return core::equal_ignoring_case(known, name);
    });
}

// Returns the client's headers, without those of its connection and without those that every
// upstream gets anew. The connection's headers are the standard ones, and those that `connection`
// names.
net::Headers forwarded(const net::Headers& client) {
    std::vector<std::string_view> named;
    for (const auto& [name, value] : client)
        if (core::equal_ignoring_case(name, "connection"))
            for (const auto token : core::split(value, ',')) named.push_back(core::trim(token));
    net::Headers kept;
    for (const auto& [name, value] : client)
        if (!is_in(kOfTheConnection, name) && !is_in(kOfTheClient, name) && !is_in(named, name))
            kept.add(name, value);
    return kept;
}

void add_rule_headers(net::Headers& headers, const policy::RuleEffects& effects,
                      std::string_view request_id) {
    const auto ignored = [&](std::string_view why, const std::string& name) {
        core::log::warning(why, {{"request_id", request_id}, {"header", name}});
    };
    for (const auto& [name, value] : effects.headers) {
        if (is_in(kNotForRules, name))
            ignored("请求改写规则试图覆盖鉴权/协议头，已忽略", name);
        else if (!net::is_header_name(name))
            ignored("规则请求头名称非法，已忽略", name);
        else if (!net::is_header_value(value))
            ignored("规则请求头值非法，已忽略", name);
        else
            headers.set(name, value);
    }
}

}  // namespace

core::Result<net::Headers> copy_forward_headers(const net::Headers& client, std::string_view key,
                                                Credentials credentials,
                                                const policy::RuleEffects& effects,
                                                std::string_view request_id) {
    net::Headers headers = forwarded(client);
    add_rule_headers(headers, effects, request_id);

    if (!net::is_header_value(key)) {
        core::Error error{"API Key 无法写入请求头"};
        error.code = std::make_error_code(std::errc::invalid_argument);
        return error;
    }
    if (credentials == Credentials::Bearer) {
        if (!core::trim(key).empty()) headers.set("authorization", "Bearer " + std::string(key));
        return headers;
    }
    headers.set("x-api-key", std::string(key));
    headers.set("anthropic-version", "2023-06-01");
    if (credentials == Credentials::AnthropicItself)
        for (const auto& [name, value] : client)
            if (core::equal_ignoring_case(name, "anthropic-beta")) headers.add(name, value);
    return headers;
}

void apply_rule_body_fields(protocol::RequestEdit& body, const policy::RuleEffects& effects,
                            std::string_view request_id) {
    const protocol::RequestBody& original = body.original();
    if (effects.body_fields.empty() || original.is_empty()) return;
    if (!original.is_json())
        return core::log::warning("请求体不是合法 JSON，跳过规则 body_fields",
                                  {{"request_id", request_id}, {"error", original.why_no_json()}});
    if (!body.possible())
        return core::log::warning("请求体不是 JSON 对象，跳过规则 body_fields",
                                  {{"request_id", request_id}});
    for (const auto& [key, text] : effects.body_fields) {
        auto value = core::parse_json(text);
        body.set(key, value ? std::move(*value) : json::value(text));
    }
}

}  // namespace ravo::gateway
