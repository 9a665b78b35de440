/*
 * Repairs the tool calls in a list of chat messages so that each call that is kept has a name,
 * arguments that are an object, an id of its own, and a result behind its message. Each step
 * changes the list in place and hands it to the next one, so their order counts. What can't be
 * repaired is dropped or turned into text, and missing results get a substitute.
 */
#include "gateway/protocol/tool_history.hpp"

#include <algorithm>
#include <deque>
#include <set>
#include <vector>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"

namespace ravo::protocol {
namespace {

using core::as_array;
using core::as_text;
using core::find;
namespace log = core::log;

// `attach_results` compares with this text, so that a substitute without a call is dropped and
// doesn't become a message of the user.
constexpr std::string_view kMissingResult = "(工具结果缺失，已由 RAVO 补齐配对)";

// Returns null for a message without `tool_calls` and also when the member is no list, so the
// steps below pass over both.
json::array* calls_of(json::value& message) {
    auto* calls = find(&message, "tool_calls");
    return calls ? calls->if_array() : nullptr;
}

bool has_role(const json::value& message, std::string_view role) {
    return as_text(find(&message, "role")) == role;
}

json::object missing_result(std::string_view call_id) {
    return {{"content", kMissingResult}, {"role", "tool"}, {"tool_call_id", call_id}};
}

// Replaces the name and namespace of each call with the one name that `upstream_tool_name` gives
// for the pair. The namespace is removed even when the name stays as it is.
void use_upstream_names(json::array& messages, const ChatToolMeta& meta) {
    std::size_t rewritten = 0;
    for (auto& message : messages) {
        auto* calls = calls_of(message);
        if (!calls) continue;
        for (auto& call : *calls) {
            auto* function = find(&call, "function");
            const std::string name(as_text(find(function, "name")).value_or(""));
            if (name.empty()) continue;
            // Copied, because the next line erases the member that holds this text.
            const std::string name_space(as_text(find(function, "namespace")).value_or(""));
            core::erase_member(function->get_object(), "namespace");
            const std::string upstream = upstream_tool_name({name, name_space}, meta);
            if (upstream == name) continue;
            function->get_object()["name"] = upstream;
            ++rewritten;
        }
    }
    if (rewritten > 0)
        log::warning("rewrote history tool_calls names to flattened upstream form",
                     {{"rewritten", rewritten}});
}

// Drops entries that are no objects and names the calls that have no name. `emplace` adds a member
// only where it is missing, so arguments, type and id that the client sent are kept.
void name_the_nameless(json::array& messages) {
    std::size_t dropped = 0, patched = 0;
    for (auto& message : messages) {
        auto* calls = calls_of(message);
        if (!calls) continue;
        json::array kept;
        for (auto& call : *calls) {
            if (!call.is_object()) {
                ++dropped;
                continue;
            }
            if (non_empty_name(call).empty()) {
                auto& members = call.get_object();
                auto& function = members["function"];
                if (!function.is_object()) function = json::object();
                function.get_object()["name"] = "unknown_tool";
                function.get_object().emplace("arguments", "{}");
                members.emplace("type", "function");
                // Several calls can get this same id here. `attach_results` tells them apart
                // later.
                members.emplace("id", "call_unknown");
                ++patched;
            }
            kept.push_back(std::move(call));
        }
        // This also removes a list that was empty from the start.
        if (kept.empty())
            core::erase_member(message.get_object(), "tool_calls");
        else
            *calls = std::move(kept);
    }
    if (dropped + patched > 0)
        log::warning("sanitized empty tool_calls.function.name before upstream chat",
                     {{"dropped", dropped}, {"patched", patched}});
}

// Adds a substitute for the result after each call that has none. This must happen before calls are
// merged.
void answer_orphan_calls(json::array& messages) {
    // Holds the ids that have a result anywhere in the list. The ids that get a substitute are
    // added below, so two calls with the same id cause only one substitute here, and
    // `attach_results` adds the second.
    std::set<std::string, std::less<>> answered;
    for (const auto& message : messages)
        if (const auto id = as_text(find(&message, "tool_call_id"))) answered.emplace(*id);

    std::size_t added = 0;
    json::array paired;
    paired.reserve(messages.size());
    for (auto& message : messages) {
        // The substitutes are made while the message can still be read, and are added only after
        // it has been moved, because they must stand behind it.
        json::array fillers;
        if (const auto* calls = calls_of(message))
            for (const auto& call : *calls)
                if (const std::string id(as_text(find(&call, "id")).value_or(""));
                    !id.empty() && answered.insert(id).second)
                    fillers.push_back(missing_result(id));
        paired.push_back(std::move(message));
        for (auto& filler : fillers) paired.push_back(std::move(filler));
        added += fillers.size();
    }
    messages = std::move(paired);
    if (added > 0)
        log::warning("paired orphan tool_calls before upstream chat", {{"added", added}});
}

void canonicalize_arguments(json::array& messages) {
    std::size_t fixed = 0;
    for (auto& message : messages) {
        auto* calls = calls_of(message);
        if (!calls) continue;
        for (auto& call : *calls) {
            auto* function = find(&call, "function");
            if (!function || !function->is_object()) continue;
            // Where there are no arguments, `[]` adds a null member, which becomes an empty text
            // and then `{}`.
            auto& arguments = function->get_object()["arguments"];
            std::string canonical = canonicalize_tool_arguments(arguments_to_raw_string(arguments));
            // Arguments sent as an object are no text, so they never compare equal and are
            // replaced by their JSON text.
            if (as_text(&arguments) == canonical) continue;
            arguments = std::move(canonical);
            ++fixed;
        }
    }
    if (fixed > 0)
        log::warning("canonicalized tool_calls.function.arguments before upstream chat",
                     {{"fixed", fixed}});
}

// Tells whether an assistant message has calls but no content to read: none, null, a blank text or
// an empty list. Merging keeps only the calls of the second message, so a message with a text must
// not pass here.
bool is_assistant_tool_only(const json::value& message) {
    const auto* calls = as_array(find(&message, "tool_calls"));
    if (!has_role(message, "assistant") || !calls || calls->empty()) return false;
    const auto* content = find(&message, "content");
    if (!content || content->is_null()) return true;
    if (const auto text = as_text(content)) return core::trim(*text).empty();
    const auto* parts = as_array(content);
    return parts && parts->empty();
}

// Puts parallel calls into one message. Clients send a message for each call.
void merge_parallel_calls(json::array& messages) {
    json::array merged;
    merged.reserve(messages.size());
    for (auto& message : messages) {
        // The comparison is with the last message kept, so three such messages in a row end up as
        // one. A result between two of them, even a substitute, keeps them apart.
        if (!merged.empty() && is_assistant_tool_only(message) &&
            is_assistant_tool_only(merged.back())) {
            // Both lists exist, because the condition above found them filled.
            auto& calls = *calls_of(merged.back());
            for (auto& call : *calls_of(message)) calls.push_back(std::move(call));
        } else {
            merged.push_back(std::move(message));
        }
    }
    // Each merge leaves out one message, so the difference is the number of merges. It must be
    // taken before `messages` is replaced.
    const std::size_t count = messages.size() - merged.size();
    messages = std::move(merged);
    if (count > 0)
        log::warning("merged consecutive assistant tool_calls messages", {{"merged", count}});
}

// A call without a function can't be sent. A text tells the model that there was a call.
void demote_broken_calls(json::array& messages) {
    std::size_t demoted = 0;
    for (auto& message : messages) {
        auto* calls = calls_of(message);
        if (!calls || !has_role(message, "assistant")) continue;
        const auto is_sound = [](const json::value& call) {
            return core::as_object(find(&call, "function")) != nullptr;
        };
        // Moves the sound calls to the front in their old order, so the broken ones form one block
        // at the end that can be counted and erased.
        const auto broken = std::stable_partition(calls->begin(), calls->end(), is_sound);
        const std::size_t count = calls->end() - broken;
        if (count == 0) continue;
        demoted += count;
        calls->erase(broken, calls->end());
        const std::vector<std::string> notes(count, "[invalid tool_call dropped: tool arguments=]");
        auto& members = message.get_object();
        if (calls->empty()) core::erase_member(members, "tool_calls");
        // The notes go below the message's own text, one line for each broken call. Without a text
        // they start at once, with no empty line before them.
        const std::string text(as_text(find(&message, "content")).value_or(""));
        members["content"] = text + (text.empty() ? "" : "\n") + core::join(notes, "\n");
    }
    if (demoted > 0)
        log::warning("demoted still-invalid tool_calls to assistant text", {{"demoted", demoted}});
}

// Gives every call an id of its own and moves its result behind it. A result without an earlier
// call becomes a message of the user.
void attach_results(json::array& messages) {
    // Holds the positions of results in the order of the list. Each id has a queue because clients
    // may use an id again in a later turn.
    std::map<std::string, std::deque<std::size_t>, std::less<>> results;  // by the id of their call
    for (std::size_t i = 0; i < messages.size(); ++i)
        if (has_role(messages[i], "tool"))
            results[text_of(&messages[i], "tool_call_id")].push_back(i);

    CallIds ids;
    std::size_t added = 0, orphans = 0;
    json::array paired;
    paired.reserve(messages.size());
    for (std::size_t i = 0; i < messages.size(); ++i) {
        auto& message = messages[i];
        if (message.is_null()) continue;  // a result that was moved behind its call
        // A result that a call has taken is null by now, so a result that is found here has no
        // call before it.
        if (has_role(message, "tool")) {
            ++orphans;
            auto& content = message.get_object()["content"];
            if (as_text(&content) != kMissingResult)
                paired.push_back(json::object{{"content", std::move(content)}, {"role", "user"}});
            continue;
        }
        std::vector<std::size_t> answers;
        json::array fillers;
        if (auto* calls = calls_of(message))
            for (auto& call : *calls) {
                // The old id is still needed to look up the results, while the call and its result
                // get the new one.
                const std::string id(as_text(find(&call, "id")).value_or(""));
                const std::string own = ids.take(id.empty() ? "call" : id);
                call.get_object()["id"] = own;
                // Results before this message can't answer it and are skipped. With calls at 0 and
                // 2 and results at 1 and 3, all with the same id, the first call takes 1 and the
                // second takes 3.
                auto& waiting = results[id];
                while (!waiting.empty() && waiting.front() < i) waiting.pop_front();
                if (waiting.empty()) {
                    fillers.push_back(missing_result(own));
                    continue;
                }
                messages[waiting.front()].get_object()["tool_call_id"] = own;
                answers.push_back(waiting.front());
                waiting.pop_front();
            }
        paired.push_back(std::move(message));
        added += fillers.size();
        for (auto& filler : fillers) paired.push_back(std::move(filler));
        // Restores the order in which the client sent the results, even if the calls are listed in
        // another order. They all stand later than this message, so the loop has yet to reach
        // their old places, where it finds null.
        std::sort(answers.begin(), answers.end());
        for (const std::size_t answer : answers) {
            paired.push_back(std::move(messages[answer]));
            messages[answer] = nullptr;
        }
    }
    messages = std::move(paired);
    if (added + orphans > 0)
        log::warning("attached tool results to their calls before upstream chat",
                     {{"added", added}, {"orphans", orphans}});
}

}  // namespace

void repair_tool_history(json::array& messages, const ChatToolMeta& meta) {
    use_upstream_names(messages, meta);
    name_the_nameless(messages);
    answer_orphan_calls(messages);
    canonicalize_arguments(messages);
    merge_parallel_calls(messages);
    demote_broken_calls(messages);
    // Must be last, because it changes ids and `answer_orphan_calls` compares them as they were
    // sent.
    attach_results(messages);
}

// Returns the text of a JSON object for every input. An empty text gives `{}`, an object is kept,
// and all else is wrapped: `5` becomes {"input":5} and `ls -l` becomes {"input":"ls -l"}.
std::string canonicalize_tool_arguments(std::string_view arguments) {
    const std::string_view text = core::trim(arguments);
    if (text.empty()) return "{}";
    std::string_view rest = text;
    auto value = core::take_json(rest);
    // Some models write the object twice. Only the first one counts.
    if (value && value->is_object()) return core::write_compact(*value);
    // When something follows a value that is no object, as in `[1] [2]`, the whole text is wrapped
    // as a string, so that the second part isn't lost.
    if (!value || !rest.empty()) value = json::string(text);
    return core::write_compact(json::object{{"input", std::move(*value)}});
}

// Null gives an empty text and not the word "null", which `canonicalize_tool_arguments` would wrap
// as {"input":null} instead of returning `{}`.
std::string arguments_to_raw_string(const json::value& arguments) {
    if (arguments.is_null()) return "";
    const auto text = as_text(&arguments);
    return text ? std::string(*text) : core::write_compact(arguments);
}

}  // namespace ravo::protocol
