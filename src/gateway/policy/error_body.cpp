#include "gateway/policy/error_body.hpp"

#include "core/json.hpp"

namespace ravo::policy {

net::Response json_error(int status, std::string_view message) {
    const json::value body{
        {"error", {{"code", status}, {"message", message}, {"type", "ravo_gateway_error"}}}};
    return net::text_response(status, "application/json", core::write_sorted(body));
}

net::Response anthropic_error(int status, std::string_view message) {
    const json::value body{{"type", "error"},
                           {"error", {{"type", "api_error"}, {"message", message}}}};
    return net::text_response(status, "application/json", core::write_sorted(body));
}

}  // namespace ravo::policy
