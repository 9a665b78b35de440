/*
 * Reads the token counts out of an answer that arrives in pieces. The first bytes decide the form
 * unless the content type already names events. Events are read line by line as they come, while
 * JSON is collected until `finish()`. Both ways end in `read()`, which raises the totals, and
 * `added_since()` turns the change into what the caller gets. `finish()` must follow the last
 * `push()`, or a JSON answer and an unended last line go uncounted.
 */
#include "gateway/protocol/usage_meter.hpp"

#include <algorithm>
#include <utility>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/token_estimate.hpp"

namespace ravo::protocol {

UsageMeter::UsageMeter(std::string_view content_type, std::string request_id,
                       std::shared_ptr<const std::string> question)
    : request_id_(std::move(request_id)), question_(std::move(question)) {
    if (core::contains(core::ascii_lower(content_type), "event-stream")) form_ = Form::Events;
}

std::optional<core::TokenUsage> UsageMeter::push(std::string_view bytes) {
    if (form_ == Form::Unknown) {
        // Some upstreams send events with another content type, but only JSON begins with a brace.
        const auto start = bytes.find_first_not_of(" \t\r\n");
        // The form stays open while only blanks have come. They can be dropped, since they mean
        // nothing before JSON or an event.
        if (start == std::string_view::npos) return std::nullopt;
        form_ = bytes[start] == '{' ? Form::Json : Form::Events;
    }
    if (form_ == Form::Json) {
        json_ += bytes;
        if (json_.size() > kLongestLine) json_ = {};  // too long for a model's answer
        return std::nullopt;
    }
    const core::TokenUsage before = total_;
    for (const auto& line : lines_.push(bytes)) read(data_of_line(line));
    return added_since(before);
}

std::optional<core::TokenUsage> UsageMeter::finish() {
    const core::TokenUsage before = total_;
    // Emptying the text here keeps a second `finish()` from reading or estimating the same answer
    // again.
    const std::string json = std::exchange(json_, {});
    // Events leave this text empty, so they never lead to an estimate.
    if (!read(json) && question_ && !json.empty())
        core::log::info("usage missing, not counted; estimated value is log-only",
                        {{"request_id", request_id_},
                         {"estimated_input_tokens", estimate_chat_input_tokens(*question_)},
                         {"estimated_output_tokens", estimate_output_tokens(json)}});
    // The last event may come without a line break and is still waiting in the parser.
    read(data_of_line(lines_.take_rest()));
    return added_since(before);
}

bool UsageMeter::read(std::string_view data) {
    // All counts have names like "input_tokens". Very few events contain one, and only those are
    // parsed.
    if (!core::contains(data, "_tokens\"")) return false;
    const auto answer = core::parse_json(data);
    const auto usage = answer ? core::extract_usage_from_json(*answer) : std::nullopt;
    if (!usage) return false;
    if (usage->estimated) {
        core::log::debug("usage is an estimated fallback; not counted in usage stats",
                         {{"request_id", request_id_},
                          {"estimated_input_tokens", usage->input},
                          {"estimated_output_tokens", usage->output}});
        // An estimate adds nothing, but counts as found, so that `finish()` doesn't log another
        // one.
        return true;
    }
    // Counts in events are running totals, and an event may lack one of them. After 100 and 1, an
    // event with only 20 output tokens gives 100 and 20.
    total_.input = std::max(total_.input, usage->input);
    total_.output = std::max(total_.output, usage->output);
    return true;
}

std::optional<core::TokenUsage> UsageMeter::added_since(const core::TokenUsage& before) const {
    if (total_ == before) return std::nullopt;
    // Totals never fall, so neither difference can be negative.
    return core::TokenUsage{total_.input - before.input, total_.output - before.output};
}

}  // namespace ravo::protocol
