// Requests of Responses clients. Each becomes a Chat request, which a strict upstream must accept.
#include "gateway/protocol/chat_request.hpp"
#include "gateway/protocol/command_mode.hpp"
#include "gateway/protocol/dialect.hpp"
#include "gateway/protocol/messages_request.hpp"
#include "gateway/protocol/responses_request.hpp"
#include "gateway/protocol/testing.hpp"
#include "gateway/protocol/tool_schemas.hpp"
#include "gateway/protocol/workspace_injection.hpp"
#include "json_mutator.hpp"
#include "settings/workspace_rules.hpp"

using namespace ravo;

namespace {

// Rewrites a request for an upstream that wants every member in a special form.
json::value as_wished(json::value chat) {
    // One dialect asks for several rewrites at once, so a single call of apply_dialect has to
    // combine them.
    protocol::Dialect dialect{protocol::Dialect::Thoughts::Demanded, true};
    dialect.plain_roles = true;
    dialect.left_out = {"temperature", "stream_options"};
    dialect.highest_limit = 50;
    const protocol::RequestBody body(std::move(chat));
    protocol::RequestEdit edit(body);
    protocol::apply_dialect(edit, dialect);
    // The edited text is parsed again and value() is taken without a check, so this relies on the
    // edit leaving valid JSON.
    return core::parse_json(edit.text()).value();
}

json::value as_plain(json::value chat) {
    const protocol::RequestBody body(std::move(chat));
    protocol::RequestEdit edit(body);
    protocol::apply_dialect(edit, {.plain = true}, true);
    return core::parse_json(edit.text()).value();
}

}  // namespace

void ravo::fuzz(std::string_view input) {
    const auto request = core::parse_json(input);
    if (!request) return;
    // An empty refusal means that the request was accepted. Any other text fails the run, apart
    // from the two beginnings that are let through here.
    const auto check = [](const json::value& chat, const std::string& refusal) {
        // The upstream may reject what the client itself has made up.
        if (refusal.starts_with("not a function") || refusal.starts_with("unknown role")) return;
        require(refusal.empty(), refusal, core::write_sorted(chat));
    };

    protocol::plain_schema(*request);
    const protocol::RequestBody body{json::value(*request)};

    // The results of these two calls are dropped: they only have to come to an end for any JSON
    // value, whatever its shape.
    protocol::messages_to_chat(*request, "up", 100, true);
    protocol::chat_to_messages(*request, {});

    auto [chat, tools] = protocol::responses_to_chat(*request, "up", 100, true);
    core::erase_member(chat.get_object(), "tool_choice");  // it may be of an unknown kind
    check(chat, protocol::refusal_of(chat));
    // The helpers take their argument by value, so chat itself stays as it was for the steps
    // below.
    const json::value wished = as_wished(chat);
    check(wished, protocol::refusal_of(wished));
    // The raw request goes through the same rewrite, but without a check, since it need not be a
    // Chat request at all.
    as_wished(*request);
    const json::value plain = as_plain(chat);
    check(plain, protocol::refusal_of(plain));
    as_plain(*request);
    // This works on chat itself, so it comes after the copies for the two dialects have been made.
    protocol::prepare_chat_body_for_command_mode(chat, tools);
    check(chat, protocol::refusal_without_tools(chat));

    static const settings::WorkspaceRules rules = [] {
        settings::WorkspaceRules rules;
        rules.enabled = true;
        return rules;
    }();
    for (const auto client : {protocol::ClientProtocol::Chat, protocol::ClientProtocol::Responses,
                              protocol::ClientProtocol::Messages}) {
        // Each protocol gets a fresh copy, so no injection sees the rules that the one before it
        // put in.
        json::value with_rules = *request;
        protocol::inject_workspace_rules(with_rules, rules, client);
    }
}
