/*
 * Edits requests on their way to a chat upstream and its answers on the way back, and writes JSON
 * anew only when something in it changed. Whole answers go through `rewrite_json_model`. Streams
 * enter `ModelRewriter::push`, which gathers bytes up to an empty line; `finish` then hands the
 * event to `rewrite_event`, which repairs and renames each `data:` line alone. The numbers of the
 * calls seen so far are kept between events, so a rewriter serves one stream, in order, and
 * `finish` must follow the last bytes.
 */
#include "gateway/protocol/model_rewriter.hpp"

#include <utility>

#include "core/log.hpp"
#include "core/random.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_calls.hpp"
#include "settings/provider.hpp"

namespace ravo::protocol {
namespace {

constexpr const char* kStreamOptions = "stream_options";
constexpr const char* kIncludeUsage = "include_usage";

// Returns false when there is no model to replace.
bool replace_model(json::value& answer, std::string_view client_model) {
    // Only the top level is searched, so a `model` inside `message` stays. A `model` that is null
    // is still replaced.
    json::value* model = core::find(&answer, "model");
    if (model) *model = client_model;
    return model != nullptr;
}

// Corrects the finish reason of an answer with tool calls. Returns whether it has changed.
bool correct_reason(json::value& choice) {
    const auto reason = finish_reason(&choice);
    // An answer that was cut short or filtered may hold incomplete calls, so these reasons must
    // survive. Chunks before the last one have no reason yet and stay as they are.
    if (!reason || *reason == "tool_calls" || *reason == "length" || *reason == "content_filter")
        return false;
    choice.get_object()["finish_reason"] = "tool_calls";
    return true;
}

// Serves whole answers, whose calls are in `message`; `repair_calls` does the same for the `delta`
// of a stream. Each choice is judged by its own calls, and an empty array is no call.
bool correct_reasons(json::value& answer) {
    json::value* choices = core::find(&answer, "choices");
    bool changed = false;
    if (core::as_array(choices))
        for (auto& choice : choices->get_array())
            if (const auto* calls = core::as_array(core::find(&choice, "message", "tool_calls"));
                calls && !calls->empty())
                changed |= correct_reason(choice);
    return changed;
}

// Whether a chunk only contains the usage. Upstreams that were asked for the usage send such a
// chunk.
bool tells_only_usage(const json::value& chunk) {
    // A chunk with an error has to reach the client, even when it carries usage and no choice.
    return core::as_object(core::find(&chunk, "usage")) && !first_choice(chunk) &&
           !core::find(&chunk, "error");
}

// Removes an empty `usage`. Upstreams that were asked for the usage write it into all other chunks.
bool drop_empty_usage(json::value& chunk) {
    const json::value* usage = core::find(&chunk, "usage");
    const bool is_empty = usage && usage->is_null();
    if (is_empty) core::erase_member(chunk.get_object(), "usage");
    return is_empty;
}

}  // namespace

std::string client_visible_model(const json::value& request) {
    // A missing, blank or non-text `model` ends as an empty string here, so `" gpt "` gives `gpt`,
    // but `42` gives the default.
    const auto model = core::trim(core::as_text(core::find(&request, "model")).value_or(""));
    return std::string(model.empty() ? settings::kDefaultPublicModel : model);
}

void rewrite_model(RequestEdit& request, std::string_view upstream_model,
                   std::optional<std::uint64_t> default_max_tokens, std::string_view request_id) {
    if (!request.possible()) return;
    request.set("model", json::value(upstream_model));

    // A limit of null counts as none: `{"max_tokens":null}` with a default of 9 is sent with 9. A
    // real limit under either name keeps the default out.
    const auto limits = [&](std::string_view key) {
        const json::value* limit = request.find(key);
        return limit && !limit->is_null();
    };
    if (!default_max_tokens || limits("max_tokens") || limits("max_completion_tokens")) return;
    request.set("max_tokens", *default_max_tokens);
    core::log::warning("Chat 请求未指定 max_tokens，网关填充默认值以防上游截断",
                       {{"request_id", request_id}, {"default_max", *default_max_tokens}});
}

std::string rewrite_json_model(std::string answer, std::string_view client_model) {
    if (!core::contains_any(answer, {"\"model\"", "\"tool_calls\""})) return answer;
    auto parsed = core::parse_json(answer);
    if (!parsed) return answer;
    const bool changed = correct_reasons(*parsed);
    // `replace_model` stands first because `||` would skip it after a corrected reason, and the
    // answer would keep the upstream's name.
    return replace_model(*parsed, client_model) || changed ? core::write_sorted(*parsed) : answer;
}

void ask_for_usage(RequestEdit& request) {
    const json::value* given = request.find(kStreamOptions);
    if (core::is_true(core::find(given, kIncludeUsage))) return;
    // The client's other stream options are carried over, because the whole member is set anew. An
    // `include_usage` of false is overwritten.
    json::object options = core::as_object(given) ? given->get_object() : json::object();
    options[kIncludeUsage] = true;
    request.set(kStreamOptions, std::move(options));
}

bool asks_for_usage(const json::value& request) {
    return core::is_true(core::find(&request, kStreamOptions, kIncludeUsage));
}

std::string ModelRewriter::push(std::string_view bytes) {
    std::string out;
    for (std::size_t end; (end = bytes.find('\n')) != std::string_view::npos;
         bytes.remove_prefix(end + 1)) {
        // A line is judged only once its `\n` is here, so a cut within it, even between `\r` and
        // `\n`, makes no difference.
        pending_ += bytes.substr(0, end + 1);
        const auto line = std::string_view(pending_).substr(line_start_);
        if (line == "\n" || line == "\r\n")  // an empty line ends an event
            out += finish();
        else
            line_start_ = pending_.size();
    }
    pending_ += bytes;
    // No event is that long. This must be a file, which stays unchanged.
    if (pending_.size() > kLongestLine) {
        out += std::exchange(pending_, {});
        // Must be reset with the buffer. Otherwise the next `substr` could start beyond the end of
        // `pending_` and throw.
        line_start_ = 0;
    }
    return out;
}

std::string ModelRewriter::finish() {
    line_start_ = 0;
    return rewrite_event(std::exchange(pending_, {}));
}

// Most lines need no change, so they are not parsed.
bool ModelRewriter::is_worth_reading(std::string_view line) const {
    // Each change that `rewrite_event` can make needs its text listed here, or the line is never
    // parsed.
    return core::contains_any(line, {"\"model\"", "\"tool_calls\""}) ||
           (!begun_.empty() && core::contains(line, "\"finish_reason\"")) ||
           (hides_usage_ && core::contains(line, "\"usage\""));
}

// Returns whether anything has changed.
bool ModelRewriter::repair_calls(json::value& chunk) {
    json::value* choices = core::find(&chunk, "choices");
    if (!core::as_array(choices) || choices->get_array().size() != 1) return false;
    json::value& choice = choices->get_array().front();
    // A client may ask for several answers. Each of them numbers its own calls.
    if (core::as_count(core::find(&choice, "index")).value_or(0) != 0) return false;
    json::value* calls = core::find(&choice, "delta", "tool_calls");
    json::array none;
    bool changed = false;
    for (auto& call : core::as_array(calls) ? calls->get_array() : none) {
        const auto number = numbering_.number_of(call);
        if (!number || !call.is_object()) continue;
        const auto set = [&](json::value& member, json::value value) {
            member = std::move(value);
            changed = true;
        };
        if (core::as_count(core::find(&call, "index")) != number)
            set(call.get_object()["index"], *number);
        // `insert` must run first, since it records calls that have an id, too, and `begun_` later
        // decides about the finish reason. Only the first piece of a call gets a new id, as later
        // pieces normally have none.
        if (begun_.insert(*number).second &&
            core::as_text(core::find(&call, "id")).value_or("").empty())
            set(call.get_object()["id"], json::string("call_" + core::new_uuid_digits()));
        json::value* arguments = core::find(&call, "function", "arguments");
        // The pieces of the arguments are text to be joined, so an object such as `{"b":1}` is
        // turned into the string `"{\"b\":1}"`.
        if (arguments && arguments->is_structured())
            set(*arguments, json::string(core::write_sorted(*arguments)));
    }
    // The reason may come in a later chunk than the calls, so calls from earlier events count as
    // well.
    return (!begun_.empty() && correct_reason(choice)) || changed;
}

std::string ModelRewriter::rewrite_event(std::string event) {
    constexpr std::string_view kData = "data:";
    // Some upstreams ignore that the client wants a stream, and send one JSON document.
    if (core::trim(event).starts_with('{'))
        return rewrite_json_model(std::move(event), client_model_);

    std::string out;
    bool is_hidden = false;
    // Some upstreams write no empty line between their events, so each line is judged alone.
    const auto lines = core::split(event, '\n');
    for (const auto& line : lines) {
        // Stays null when the line is not parsed. The helpers below then find nothing, and the
        // line goes out byte for byte.
        json::value chunk;
        if (line.starts_with(kData) && is_worth_reading(line))
            if (auto parsed = core::parse_json(line.substr(kData.size())))
                chunk = std::move(*parsed);
        if (hides_usage_ && tells_only_usage(chunk)) {
            is_hidden = true;
            continue;
        }
        // `|` runs both sides. With `||`, a chunk with a repaired call would keep its empty usage.
        const bool changed = repair_calls(chunk) | (hides_usage_ && drop_empty_usage(chunk));
        if (replace_model(chunk, client_model_) || changed)
            out.append("data: ").append(core::write_sorted(chunk));
        else
            out.append(line);
        if (&line != &lines.back()) out += '\n';
    }
    // A hidden `data: {...}\n\n` would otherwise leave a lone `\n` behind. Other data in the same
    // event, such as `[DONE]`, still goes out.
    if (is_hidden && !core::contains(out, kData)) return {};
    return out;
}

}  // namespace ravo::protocol
