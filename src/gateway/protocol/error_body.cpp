#include "gateway/protocol/error_body.hpp"

#include "core/json.hpp"

namespace ravo::protocol {
namespace {

net::Response not_stored_error(std::string_view code, std::string_view param,
                               std::string_view message) {
    const json::value body{{"error",
                            {{"code", code},
                             {"message", message},
                             {"param", param},
                             {"type", "invalid_request_error"}}}};
    return net::text_response(400, "application/json", core::write_sorted(body));
}

}  // namespace

net::Response json_error(int status, std::string_view message) {
    const json::value body{
        {"error", {{"code", status}, {"message", message}, {"type", "ravo_gateway_error"}}}};
    return net::text_response(status, "application/json", core::write_sorted(body));
}

net::Response messages_error(int status, std::string_view message) {
    const json::value body{{"type", "error"},
                           {"error", {{"type", "api_error"}, {"message", message}}}};
    return net::text_response(status, "application/json", core::write_sorted(body));
}

net::Response threads_unsupported_error() {
    const json::value body{
        {"type", "error"},
        {"error",
         {{"type", "invalid_request_error"},
          {"message", "网关不保存会话，请在每次请求中发送完整对话"},
          {"details",
           {{"error_code", "thread_unsupported_request"}, {"unsupported", {"thread"}}}}}}};
    return net::text_response(400, "application/json", core::write_sorted(body));
}

net::Response response_not_stored_error() {
    return not_stored_error("previous_response_not_found", "previous_response_id",
                            "网关不保存回复，请在每次请求中发送完整对话（store: false）");
}

net::Response item_not_stored_error(std::string_view id) {
    return not_stored_error(
        "item_not_found", "input",
        "网关已不记得 " + std::string(id) + "，请在每次请求中发送完整对话（store: false）");
}

}  // namespace ravo::protocol
