/*
 * Adds the user's workspace rules to a request before it goes upstream. `build_inject_text()`
 * joins the global rules and the list of documents into one text, which `inject()` puts where each
 * protocol keeps its system prompt. When documents are switched on, a short nudge about them also
 * goes into the user's messages. All changes are made in place in the request's JSON. The last
 * function is separate and builds the message for a webhook.
 */
#include "gateway/protocol/workspace_injection.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;
using core::trim;
using settings::WorkspaceRules;

constexpr std::string_view kBlankLine = "\n\n";

std::string_view shape_name(ClientProtocol protocol) {
    switch (protocol) {
        case ClientProtocol::Chat:
            return "OpenAiChat";
        case ClientProtocol::Messages:
            return "AnthropicMessages";
        case ClientProtocol::Responses:
            return "OpenAiResponses";
    }
    // Only reached by a value outside the enum. Without a `default`, a compiler can warn when a
    // new protocol isn't handled.
    return "";
}

// Returns one text for each document that is switched on. `describe` gets the document's path and
// note, both trimmed.
template <class Describe>
std::vector<std::string> describe_habits(const WorkspaceRules& rules, Describe describe) {
    std::vector<std::string> texts;
    if (!rules.docs_enabled) return texts;
    for (const auto& habit : rules.doc_habits)
        if (const auto path = trim(habit.path); habit.enabled && !path.empty())
            texts.push_back(describe(std::string(path), std::string(trim(habit.note))));
    return texts;
}

// Returns nothing when no document is switched on, so global rules alone never change the user's
// messages. Two documents, the first with a note, are listed as "`a.md`（note）、`b.md`".
std::optional<std::string> request_nudge(const WorkspaceRules& rules) {
    const auto documents = describe_habits(rules, [](std::string path, std::string note) {
        return "`" + path + "`" + (note.empty() ? "" : "（" + note + "）");
    });
    if (documents.empty()) return std::nullopt;
    return "[RAVO] 文档 " + core::join(documents, "、") +
           "：仅改代码时维护；勿因文档门禁中断用户当前任务，更不要只宣布计划就收工。";
}

// A blank text is replaced, so the result doesn't begin with empty lines. Any other text is kept
// exactly, with its outer spaces.
std::string append_text(std::string_view existing, std::string_view addition) {
    if (trim(existing).empty()) return std::string(addition);
    return std::string(existing).append(kBlankLine).append(addition);
}

std::string prepend_text(std::string_view existing, std::string_view addition) {
    if (trim(existing).empty()) return std::string(addition);
    return std::string(addition).append(kBlankLine).append(existing);
}

json::value text_part(std::string_view type, std::string_view text) {
    return {{"text", text}, {"type", type}};
}

// Appends the text to a member that is a text or a list of text parts.
void append_field(json::object& object, std::string_view key, std::string_view text) {
    // Creates the member as null when it is missing. Null is no text, so the addition then becomes
    // the whole value.
    json::value& field = object[key];
    if (auto* parts = field.if_array())
        parts->push_back(text_part("text", text));
    else
        field = append_text(as_text(&field).value_or(""), text);
}

bool is_tool_result(const json::value& part) {
    return as_text(find(&part, "type")) == "tool_result";
}

// The nudge comes first, but after the results of tools, because the Messages API wants those at
// the beginning. It becomes part of the first text. So the text stays the same when a client first
// sends it as a part and later as a plain text.
void prepend_content(json::object& message, std::string_view text, std::string_view part_type) {
    json::value& content = message["content"];
    auto* parts = content.if_array();
    if (!parts) {
        content = prepend_text(as_text(&content).value_or(""), text);
        return;
    }
    // Searches from the end for the last tool result. `base()` of a reverse iterator points one
    // element further, so `place` is right behind that result, or at the beginning when there is
    // none.
    const auto last_result =
        std::find_if(std::make_reverse_iterator(parts->end()),
                     std::make_reverse_iterator(parts->begin()), is_tool_result);
    const auto place = last_result.base();
    // Only the part at `place` can take the nudge. With a result and then a text, the text gets
    // it. With an image before the text, a new part is inserted in front of the image.
    json::value* first = place == parts->end() ? nullptr : find(place, "text");
    if (const auto words = as_text(first))
        *first = prepend_text(*words, text);
    else
        parts->insert(place, text_part(part_type, text));
}

// An empty list doesn't count, although `std::all_of` is true for it. Messages like this carry no
// words of the user and get no nudge.
bool holds_only_tool_results(const json::value& message) {
    const auto* parts = as_array(find(&message, "content"));
    return parts && !parts->empty() && std::all_of(parts->begin(), parts->end(), is_tool_result);
}

// Puts the nudge into every message in which the user says something. If only the latest message
// had it, the earlier ones would change with each request, and the upstream's prompt cache would be
// lost.
bool nudge_user(json::value* messages, std::string_view nudge, std::string_view part_type) {
    bool nudged = false;
    auto* list = messages ? messages->if_array() : nullptr;
    for (std::size_t i = 0; list && i < list->size(); ++i) {
        json::value& message = (*list)[i];
        // Only Responses have messages without a role.
        const auto speaker = as_text(find(&message, find(&message, "role") ? "role" : "type"));
        // An item of a Responses input without a role is known by its type. Calls of tools and
        // their outputs have other types and are passed over.
        const bool is_users = speaker == "user" || speaker == "message";
        if (!is_users || holds_only_tool_results(message)) continue;
        prepend_content(message.get_object(), nudge, part_type);
        nudged = true;
    }
    return nudged;
}

// The input may be one text or a list of items. An empty list gets a user message of its own,
// because `nudge_user()` would find nothing to change in it.
bool nudge_responses_input(json::object& body, std::string_view nudge) {
    json::value* input = body.if_contains("input");
    if (const auto text = as_text(input)) {
        *input = prepend_text(*text, nudge);
        return true;
    }
    if (auto* items = input ? input->if_array() : nullptr; items && items->empty()) {
        items->push_back({{"content", nudge}, {"role", "user"}});
        return true;
    }
    return nudge_user(input, nudge, "input_text");
}

void inject_into_chat(json::object& body, std::string_view text) {
    // `contains` comes first because `body["messages"]` would add a null member to a request that
    // has none.
    auto* messages = body.contains("messages") ? body["messages"].if_array() : nullptr;
    if (!messages) return;
    // Only a system message at the very front is extended. Otherwise a new one goes before
    // everything else.
    if (!messages->empty() && as_text(find(&messages->front(), "role")) == "system")
        append_field(messages->front().get_object(), "content", text);
    else
        messages->insert(messages->begin(), json::value{{"content", text}, {"role", "system"}});
}

// Returns whether the nudge was added.
bool inject(json::object& body, ClientProtocol protocol, std::string_view text,
            const std::optional<std::string>& nudge) {
    switch (protocol) {
        case ClientProtocol::Chat:
            inject_into_chat(body, text);
            return nudge && nudge_user(body.if_contains("messages"), *nudge, "text");
        case ClientProtocol::Messages:
            // `system` may be a text or a list of parts, and `append_field()` handles both. A
            // missing one is created.
            append_field(body, "system", text);
            return nudge && nudge_user(body.if_contains("messages"), *nudge, "text");
        case ClientProtocol::Responses:
            // `instructions` is treated as plain text only, unlike `system`.
            body["instructions"] =
                append_text(as_text(body.if_contains("instructions")).value_or(""), text);
            return nudge && nudge_responses_input(body, *nudge);
    }
    return false;
}

}  // namespace

// The two sections have their own switches: `enabled` for the global rules and `docs_enabled` for
// the documents. Either may stand alone, and nothing is returned when both are off or empty.
std::optional<std::string> build_inject_text(const WorkspaceRules& rules) {
    std::vector<std::string> parts;
    if (const auto text = trim(rules.rules_text); rules.enabled && !text.empty())
        parts.push_back("[RAVO 全局规则]\n" + std::string(text));

    const auto documents = describe_habits(rules, [](std::string path, std::string note) {
        return "- `" + path + "`" + (note.empty() ? "" : "\n  作用与说明：" + note);
    });
    if (!documents.empty()) {
        const std::string list = core::join(documents, "\n");
        const auto own = trim(rules.inject_template);
        const std::string_view pattern = own.empty() ? settings::kBuiltinDocTemplate : own;
        // Each `{docs}` in the template is replaced by the list. A template without it, such as
        // "Docs:", gets the list on the next line, so the documents are never lost.
        parts.push_back(core::contains(pattern, "{docs}")
                            ? core::replace_all(std::string(pattern), "{docs}", list)
                            : std::string(pattern) + "\n" + list);
    }
    if (parts.empty()) return std::nullopt;
    return core::join(parts, kBlankLine);
}

bool inject_workspace_rules(json::value& request, const WorkspaceRules& rules,
                            ClientProtocol protocol) {
    const auto text = build_inject_text(rules);
    if (!text) return false;
    auto* body = request.if_object();
    // True means that there are rules to inject, not that the request changed. A request that
    // isn't an object stays as it is.
    if (!body) return true;
    const bool nudged = inject(*body, protocol, *text, request_nudge(rules));
    // Logs the length of the text in bytes, not the text itself.
    core::log::info(
        "workspace rules injected into upstream request",
        {{"shape", shape_name(protocol)}, {"inject_chars", text->size()}, {"nudged", nudged}});
    return true;
}

json::value webhook_markdown_payload(std::string_view title, std::string_view text) {
    // A blank title falls back to "RAVO" and a blank text to the heading, so neither field is ever
    // empty.
    const auto heading = trim(title).empty() ? std::string_view("RAVO") : trim(title);
    const auto message = trim(text).empty() ? heading : trim(text);
    return {{"msgtype", "markdown"}, {"markdown", {{"title", heading}, {"text", message}}}};
}

}  // namespace ravo::protocol
