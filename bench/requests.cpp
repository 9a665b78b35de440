/*
 * Builds complete HTTP requests as text, with the same kind of conversation in the shape that each
 * protocol wants. The public functions put a body together from message(), conversation() and, for
 * the agent, tool() and add_turn(), and post() turns it into text with headers. The upstream
 * decides how to answer by searching a request for the token limit, the stream flag, the tools and
 * the far-away text, so changes to these must fit the upstream as well.
 */
#include "requests.hpp"

#include <fmt/format.h>

#include "core/json.hpp"
#include "settings/config.hpp"
#include "upstream.hpp"

namespace bench {
namespace {

namespace json = ravo::json;

// A turn is a tool call and its result. Together with the task, this makes 400 messages.
constexpr int kTurns = 199;
constexpr int kTools = 40;

std::string post(Protocol protocol, const json::object& body) {
    // Protocol is the index, so the order must match the enum: Chat, Messages, Responses.
    constexpr const char* kPaths[] = {"/v1/chat/completions", "/v1/messages", "/v1/responses"};
    // The text is written first, because content-length needs its size in bytes.
    const std::string text = ravo::core::write_compact(body);
    return fmt::format(
        "POST {} HTTP/1.1\r\n"
        "host: 127.0.0.1\r\n"
        "accept: application/json\r\n"
        "accept-encoding: gzip, deflate\r\n"
        "accept-language: *\r\n"
        "authorization: Bearer {}\r\n"
        "user-agent: bench/1.0 (linux; x64)\r\n"
        "x-retry-count: 0\r\n"
        "x-session: 0b5a1b9e-5f2c-4b67-9f3e-2f4f2c6f1f0e\r\n"
        "content-type: application/json\r\n"
        "content-length: {}\r\n\r\n{}",
        kPaths[int(protocol)], ravo::settings::default_gateway_client_api_key(), text.size(), text);
}

json::object message(std::string_view role, json::value content) {
    return {{"role", role}, {"content", std::move(content)}};
}

json::object conversation(Protocol protocol, json::array messages) {
    const bool responses = protocol == Protocol::Responses;
    return {{"model", "bench"}, {responses ? "input" : "messages", std::move(messages)}};
}

// The upstream reads this limit as the number of events to send. Both names end in _tokens, which
// is what it searches for.
void limit_tokens(Protocol protocol, json::object& body, int count) {
    body[protocol == Protocol::Responses ? "max_output_tokens" : "max_tokens"] = count;
}

// ---- The coding agent's request

std::string source_code(int number, int lines) {
    // Number and line go into the text, so the files differ. For number 3 the second line holds
    // entry_3, value 7 and return 3. The tabs, quotes and line breaks need escapes in JSON, and
    // the comment at the end brings in characters outside ASCII.
    std::string text;
    for (int i = 0; i < lines; ++i)
        text += fmt::format("{:5}\t    if (entry_{}.name == \"value {}\") return {}; // größer\n",
                            i + 1, number, i * 7, i * number);
    return text;
}

json::object schema(int number) {
    json::object properties;
    for (const char* name : {"path", "pattern", "command", "description", "limit", "offset"})
        properties[name] = {{"type", "string"},
                            {"description", fmt::format("What tool {} needs to know about its {}, "
                                                        "as the person who wrote it would say it",
                                                        number, name)}};
    return {{"type", "object"}, {"properties", std::move(properties)}, {"required", {"path"}}};
}

// Messages and Responses take the name at the top level, while Chat wraps it in a function object.
// Messages also has its own name for the schema field.
json::value tool(Protocol protocol, int number) {
    const std::string name = fmt::format("tool_{}", number);
    const std::string description = source_code(number, 4);
    if (protocol == Protocol::Messages)
        return {{"name", name}, {"description", description}, {"input_schema", schema(number)}};
    json::object function{
        {"name", name}, {"description", description}, {"parameters", schema(number)}};
    if (protocol == Protocol::Chat)
        return {{"type", "function"}, {"function", std::move(function)}};
    function["type"] = "function";
    return function;
}

// Adds one tool call and its result.
void add_turn(Protocol protocol, int number, json::array& messages) {
    // The same id stands in the call and in its result, which ties them together.
    const std::string id = fmt::format("call_{}", number);
    // Keeps the name among the declared tools, tool_0 to tool_39: turn 41 uses tool_1.
    const std::string name = fmt::format("tool_{}", number % kTools);
    const std::string words = fmt::format("Let me look at file {} next.", number);
    const json::object input{{"path", fmt::format("src/part_{}.cpp", number)}, {"limit", "200"}};
    // Chat and Responses carry the arguments as JSON text inside a string, Messages as an object.
    const std::string arguments = ravo::core::write_compact(input);
    const std::string result = source_code(number, 46);
    switch (protocol) {
        case Protocol::Chat: {
            json::object call = message("assistant", json::value(words));
            call["tool_calls"] = {{{"id", id},
                                   {"type", "function"},
                                   {"function", {{"name", name}, {"arguments", arguments}}}}};
            messages.push_back(std::move(call));
            messages.push_back({{"role", "tool"}, {"tool_call_id", id}, {"content", result}});
            break;
        }
        case Protocol::Messages:
            messages.push_back(
                message("assistant",
                        {{{"type", "text"}, {"text", words}},
                         {{"type", "tool_use"}, {"id", id}, {"name", name}, {"input", input}}}));
            messages.push_back(message(
                "user", {{{"type", "tool_result"}, {"tool_use_id", id}, {"content", result}}}));
            break;
        case Protocol::Responses:
            messages.push_back(message("assistant", {{{"type", "output_text"}, {"text", words}}}));
            messages.back().get_object()["type"] = "message";
            // Here words, call and result are three items, where the other protocols need two
            // messages.
            messages.push_back({{"type", "function_call"},
                                {"call_id", id},
                                {"name", name},
                                {"arguments", arguments}});
            messages.push_back(
                {{"type", "function_call_output"}, {"call_id", id}, {"output", result}});
            break;
    }
}

}  // namespace

std::string small_request() {
    return post(Protocol::Chat,
                conversation(Protocol::Chat, {message("user", "Say something short.")}));
}

// The count must be at least 1, because the upstream begins each stream with an event in any case.
std::string stream_request(Protocol protocol, int events) {
    json::object body = conversation(protocol, {message("user", "Tell me a story.")});
    body["stream"] = true;
    limit_tokens(protocol, body, events);
    return post(protocol, body);
}

std::string far_request() {
    return post(Protocol::Chat, conversation(Protocol::Chat, {message("user", kFromFarAway)}));
}

std::string agent_request(Protocol protocol) {
    json::array messages;
    // Chat carries the system text as its first message, the other two as a field of the body
    // further down. For Chat this makes 1 + 1 + 199 × 2 = 400 messages.
    if (protocol == Protocol::Chat)
        messages.push_back(message("system", json::value(source_code(0, 100))));
    messages.push_back(message("user", "Find out why the tests fail, and mend it."));
    for (int i = 1; i <= kTurns; ++i) add_turn(protocol, i, messages);
    json::array tools;
    for (int i = 0; i < kTools; ++i) tools.push_back(tool(protocol, i));

    json::object body = conversation(protocol, std::move(messages));
    if (protocol == Protocol::Messages) body["system"] = source_code(0, 100);
    if (protocol == Protocol::Responses) body["instructions"] = source_code(0, 100);
    body["tools"] = std::move(tools);
    body["stream"] = true;
    // With a limit of 1 the upstream sends one event and then the end of the stream.
    limit_tokens(protocol, body, 1);
    return post(protocol, body);
}

}  // namespace bench
