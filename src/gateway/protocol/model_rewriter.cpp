#include "gateway/protocol/model_rewriter.hpp"

#include <utility>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "settings/provider.hpp"

namespace ravo::protocol {
namespace {

// Nothing when there is no model to replace.
std::optional<std::string> with_model(std::string_view text, std::string_view client_model) {
    // Most events of some streams name no model: they are spared the parser.
    if (!core::contains(text, "\"model\"")) return std::nullopt;
    auto answer = core::parse_json(text);
    json::value* model = answer ? core::find(&*answer, "model") : nullptr;
    if (!model) return std::nullopt;
    *model = client_model;
    return core::write_sorted(*answer);
}

std::string rewrite_event(std::string event, std::string_view client_model) {
    constexpr std::string_view kData = "data:";
    // An upstream that ignores the wish for a stream sends one JSON body.
    if (core::trim(event).starts_with('{'))
        return rewrite_json_model(std::move(event), client_model);

    std::string out;
    const auto lines = core::split(event, '\n');
    for (const auto& line : lines) {
        std::optional<std::string> data;
        if (line.starts_with(kData)) data = with_model(line.substr(kData.size()), client_model);
        if (data)
            out.append("data: ").append(*data);
        else
            out.append(line);
        if (&line != &lines.back()) out += '\n';
    }
    return out;
}

}  // namespace

std::string client_visible_model(const json::value& request) {
    const auto model = core::trim(core::as_text(core::find(&request, "model")).value_or(""));
    return std::string(model.empty() ? settings::kDefaultPublicModel : model);
}

void rewrite_model(RequestEdit& request, std::string_view upstream_model,
                   std::optional<std::uint64_t> default_max_tokens, std::string_view request_id) {
    if (!request.possible()) return;
    request.set("model", json::value(upstream_model));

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
    auto renamed = with_model(answer, client_model);
    return renamed ? std::move(*renamed) : std::move(answer);
}

std::string ModelRewriter::push(std::string_view bytes) {
    std::string out;
    for (std::size_t end; (end = bytes.find('\n')) != std::string_view::npos;
         bytes.remove_prefix(end + 1)) {
        pending_ += bytes.substr(0, end + 1);
        const auto line = std::string_view(pending_).substr(line_start_);
        if (line == "\n" || line == "\r\n")  // an empty line ends an event
            out += finish();
        else
            line_start_ = pending_.size();
    }
    pending_ += bytes;
    // No event is that long: it is a file, and passes as it is.
    if (pending_.size() > kLongestLine) {
        out += std::exchange(pending_, {});
        line_start_ = 0;
    }
    return out;
}

std::string ModelRewriter::finish() {
    line_start_ = 0;
    return rewrite_event(std::exchange(pending_, {}), client_model_);
}

}  // namespace ravo::protocol
