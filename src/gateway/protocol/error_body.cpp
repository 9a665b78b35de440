#include "gateway/protocol/error_body.hpp"

#include "core/json.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"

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

constexpr std::string_view kTooLong = "prompt is too long";  // agents look for these words

bool is_too_long(const policy::Failure& failure) {
    return failure.meaning == policy::Meaning::TooLong;
}

std::string message_of(const policy::Failure& failure) {
    constexpr std::size_t kMostCharacters = 2000;
    const auto document = core::parse_json(failure.words);
    const auto message = document ? upstream_error(*document) : std::nullopt;
    const std::string text = message.value_or(
        std::string(core::first_characters(core::trim(failure.words), kMostCharacters)));
    return text.empty() ? "上游返回 HTTP " + std::to_string(failure.status) : text;
}

// OpenAI's names come after those of Messages with the same status.
constexpr std::pair<int, std::string_view> kErrors[] = {
    {400, "invalid_request_error"}, {401, "authentication_error"},
    {402, "billing_error"},         {403, "permission_error"},
    {404, "not_found_error"},       {413, "request_too_large"},
    {429, "rate_limit_error"},      {500, "api_error"},
    {529, "overloaded_error"},      {429, "rate_limit_exceeded"},
    {500, "server_error"}};

std::string_view messages_error_type(int status) {
    for (const auto& [known, type] : kErrors)
        if (known == status) return type;
    return "api_error";
}

json::object messages_refusal(const policy::Failure& failure) {
    std::string message = message_of(failure);
    if (is_too_long(failure) && !core::contains(core::ascii_lower(message), kTooLong))
        message = std::string(kTooLong) + ": " + message;
    return {{"type", "error"},
            {"error", {{"type", messages_error_type(failure.status)}, {"message", message}}}};
}

json::object refusal_document(ClientProtocol protocol, const policy::Failure& failure) {
    if (protocol == ClientProtocol::Messages) return messages_refusal(failure);
    return {{"error", refusal_error(failure)}};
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

std::optional<int> status_of_error(const json::value& document) {
    const json::value* error = core::find(&document, "response", "error");
    if (!error) error = core::find(&document, "error");
    const auto code = core::as_count(core::find(error, "code")).value_or(0);
    if (code >= 400 && code <= 599) return int(code);
    for (const char* member : {"type", "code"}) {
        const auto name = core::as_text(core::find(error, member));
        for (const auto& [status, known] : kErrors)
            if (name == known) return status;
    }
    return std::nullopt;
}

json::object refusal_error(const policy::Failure& failure) {
    const auto document = core::parse_json(failure.words);
    const json::value* code = document ? core::find(&*document, "error", "code") : nullptr;
    json::value shown = core::as_text(code) ? *code : json::value();
    if (is_too_long(failure)) shown = "context_length_exceeded";
    return {{"code", std::move(shown)},
            {"message", message_of(failure)},
            {"param", nullptr},
            {"type", failure.status < 500 ? "invalid_request_error" : "upstream_error"}};
}

net::Response refusal_response(ClientProtocol protocol, const policy::Failure& failure) {
    auto response = net::text_response(failure.status, "application/json",
                                       core::write_sorted(refusal_document(protocol, failure)));
    if (failure.pause)
        response.headers.set(
            "retry-after",
            std::to_string(std::chrono::ceil<std::chrono::seconds>(*failure.pause).count()));
    return response;
}

std::string refusal_event(ClientProtocol protocol, const policy::Failure& failure) {
    return format_sse_data(refusal_document(protocol, failure));
}

}  // namespace ravo::protocol
