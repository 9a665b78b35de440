#include "gateway/protocol/dialect.hpp"

#include <algorithm>
#include <charconv>

#include "core/text.hpp"
#include "gateway/policy/failure.hpp"

namespace ravo::protocol {
namespace {

// Members that can be left out. Error messages use these names for nothing else.
constexpr std::string_view kDispensable[] = {
    "cache_control",    "context_management", "output_config",   "parallel_tool_calls",
    "prompt_cache_key", "reasoning_effort",   "response_format", "safety_identifier",
    "service_tier",     "stream_options",     "temperature",     "top_p",
    "verbosity",
};

// Null when every tool call has its thoughts, or there are no messages.
json::value with_thoughts_everywhere(const json::value* messages) {
    json::value changed;
    const auto* list = core::as_array(messages);
    for (std::size_t i = 0; list && i < list->size(); ++i) {
        const json::value& message = (*list)[i];
        if (!core::as_array(core::find(&message, "tool_calls"))) continue;
        const json::value* thoughts = core::find(&message, "reasoning_content");
        if (!core::as_text(thoughts).value_or("").empty()) continue;
        if (changed.is_null()) changed = *list;
        // An empty text counts as none.
        changed.get_array()[i].get_object()["reasoning_content"] = " ";
    }
    return changed;
}

json::array parts_of(const json::value& content) {
    const auto* parts = core::as_array(&content);
    return parts ? *parts : json::array{json::object{{"text", content}, {"type", "text"}}};
}

void append_content(json::value& content, const json::value& more) {
    const auto text = core::as_text(&content), more_text = core::as_text(&more);
    if (more.is_null() || more_text == "") return;
    if (content.is_null() || text == "") {
        content = more;
    } else if (text && more_text) {
        content = std::string(*text).append("\n\n").append(*more_text);
    } else {
        json::array parts = parts_of(content);
        for (auto& part : parts_of(more)) parts.push_back(std::move(part));
        content = std::move(parts);
    }
}

// Later instructions become messages of the user, and neighbours of one role become one message.
json::value with_plain_roles(const json::array& messages) {
    json::array plain;
    std::string last_role;
    for (const auto& message : messages) {
        std::string role(core::as_text(core::find(&message, "role")).value_or(""));
        if (role == "system" || role == "developer")
            role = plain.empty() || last_role == "system" ? "system" : "user";
        const bool has_calls = !plain.empty() && core::find(&plain.back(), "tool_calls");
        if (role.empty() || role == "tool" || role != last_role || has_calls) {
            plain.push_back(message);
            if (!role.empty()) plain.back().get_object()["role"] = role;
            last_role = std::move(role);
            continue;
        }
        json::object& last = plain.back().get_object();
        for (const auto& [key, value] : message.get_object())
            if (key == "content")
                append_content(last["content"], value);
            else
                last.emplace(key, value);
    }
    return plain;
}

constexpr const char* kLimits[] = {"max_tokens", "max_completion_tokens"};

void lower_limits(RequestEdit& body, std::uint64_t highest) {
    for (const char* key : kLimits)
        if (const json::value* limit = body.find(key);
            limit && core::as_count(limit).value_or(UINT64_MAX) > highest)
            body.set(key, highest);
}

// The length of the conversation and its answer together.
bool is_about_length(std::string_view refusal) {
    return policy::is_about_context_length(refusal) ||
           core::contains_any(refusal, {"seq_len", "model_len"});
}

// Whether the upstream doesn't know the member at all. In doubt it only refuses the value.
bool is_unknown(std::string_view member, std::string_view refusal) {
    const auto says = [&](std::initializer_list<std::string_view> words) {
        return core::contains_any(refusal, words);
    };
    std::string_view rest = refusal.substr(refusal.find(member) + member.size());
    rest.remove_prefix(std::min(rest.find_first_not_of("'`\"\\ :"), rest.size()));
    const bool quotes_value = !rest.empty() && core::contains("=-.0123456789", rest.substr(0, 1));
    const bool depends = says({"value", "between", "range", "must be", "greater than", "less than",
                               "only", "both", "together", " when ", " if "});
    return !quotes_value && !depends &&
           says({"not support", "unsupported", "not permitted", "unknown", "unrecognized",
                 "unexpected", "additional properties", "不支持"});
}

// The limits to try after this error message, the highest first.
std::vector<std::uint64_t> limits_in(std::string_view refusal) {
    constexpr std::string_view kDigits = "0123456789";
    constexpr std::string_view kNames = "abcdefghijklmnopqrstuvwxyz-_";
    constexpr std::uint64_t kLowest = 1000;  // lower numbers are statuses
    std::vector<std::uint64_t> limits;
    for (std::size_t at = 0; (at = refusal.find_first_of(kDigits, at)) != refusal.npos;) {
        const std::size_t end = std::min(refusal.find_first_not_of(kDigits, at), refusal.size());
        const bool in_name = at > 0 && kNames.find(refusal[at - 1]) != kNames.npos;
        std::uint64_t number = 0;
        const auto read = std::from_chars(refusal.data() + at, refusal.data() + end, number);
        if (!in_name && read.ec == std::errc() && number >= kLowest) limits.push_back(number);
        at = end;
    }
    std::ranges::sort(limits, std::greater());
    return limits;
}

}  // namespace

std::vector<Dialect> dialects_after(const Dialect& refused, std::string_view refusal_text) {
    using Thoughts = Dialect::Thoughts;
    const std::string refusal = core::ascii_lower(refusal_text);
    const auto names = [&](std::initializer_list<std::string_view> words) {
        return core::contains_any(refusal, words);
    };
    std::vector<Dialect> dialects;
    const auto propose = [&](auto Dialect::*wish, auto value) {
        Dialect dialect = refused;
        dialect.*wish = value;
        if (dialect != refused) dialects.push_back(dialect);
    };

    if (names({"max_tokens", "max_completion_tokens", "the completion"})) {
        // Numbers tell that the limit is too high. Without any, its name is wrong.
        const bool is_too_much = is_about_length(refusal);  // any limit may be, then
        const auto limits = is_too_much ? std::vector<std::uint64_t>() : limits_in(refusal);
        const bool is_too_high = is_too_much || !limits.empty();
        if (names({"max_completion_tokens"}) && (!is_too_high || names({"instead"})))
            propose(&Dialect::max_completion_tokens, true);
        for (const std::uint64_t limit : limits)
            if (limit < refused.highest_limit.value_or(UINT64_MAX))
                propose(&Dialect::highest_limit, limit);
        // Messages must have one.
        if (is_too_high && !refused.as_messages) propose(&Dialect::without_limit, true);
    }
    if (is_about_length(refusal)) return dialects;
    // Chat upstreams miss the thoughts, Messages upstreams miss their signature.
    if (refused.as_messages && names({"thinking", "signature"})) {
        propose(&Dialect::thoughts, Thoughts::Elsewhere);
        propose(&Dialect::thoughts, Thoughts::Demanded);
    } else if (!refused.as_messages && names({"reasoning_content"})) {
        propose(&Dialect::thoughts, Thoughts::Demanded);
        propose(&Dialect::thoughts, Thoughts::Elsewhere);
    }
    if (const auto pictures = pictures_after(refused.pictures, refusal))
        propose(&Dialect::pictures, *pictures);
    Dialect without = refused;
    for (const std::string_view key : kDispensable) {
        if (!names({key})) continue;
        // The gateway itself asks for the usage, always in the same words.
        const bool lasts = key == "stream_options" || is_unknown(key, refusal);
        auto& members = lasts ? without.unknown : without.left_out;
        members.insert(key);
        if (key == "output_config") members.insert("response_format");  // what it is made of
    }
    if (names({"thinking.type", "adaptive"})) without.knows_adaptive_thinking = false;
    if (without != refused) dialects.push_back(std::move(without));
    if (names({"role", "system message", "角色"})) propose(&Dialect::plain_roles, true);
    return dialects;
}

Dialect lasting_part(const Dialect& worked, const Dialect& known) {
    Dialect lasting = worked;
    lasting.left_out = known.left_out;
    lasting.without_limit = known.without_limit;
    if (worked.pictures != Pictures::None && worked.pictures != Pictures::NoneOfTools)
        lasting.pictures = known.pictures;
    return lasting;
}

void apply_dialect(RequestEdit& body, const Dialect& dialect, bool converted) {
    const auto set_messages = [&](json::value changed) {
        if (!changed.is_null()) body.set("messages", std::move(changed));
    };
    set_messages(hide_pictures(body.find("messages"), dialect.pictures));
    if (json::value input = hide_pictures(body.find("input"), dialect.pictures); !input.is_null())
        body.set("input", std::move(input));
    if (converted && !dialect.as_messages) set_messages(fit_for_chat(body.find("messages")));
    if (const auto* messages = core::as_array(body.find("messages"));
        messages && dialect.plain_roles)
        set_messages(with_plain_roles(*messages));
    if (dialect.thoughts == Dialect::Thoughts::Demanded)
        set_messages(with_thoughts_everywhere(body.find("messages")));
    if (dialect.highest_limit) lower_limits(body, *dialect.highest_limit);
    if (dialect.without_limit)
        for (const char* key : kLimits) body.drop(key);
    if (const json::value* limit = body.find("max_tokens");
        limit && dialect.max_completion_tokens) {
        if (!body.find("max_completion_tokens")) body.set("max_completion_tokens", *limit);
        body.drop("max_tokens");
    }
    const json::value* thinking = body.find("thinking");
    if (!dialect.knows_adaptive_thinking &&
        core::as_text(core::find(thinking, "type")) == "adaptive")
        body.drop("thinking");
    for (const auto* members : {&dialect.unknown, &dialect.left_out})
        for (const auto key : *members) body.drop(key);
}

}  // namespace ravo::protocol
