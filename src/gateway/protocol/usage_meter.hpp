// Counts the tokens that an answer reports, while its bytes arrive.
//
// Upstreams report in any of the three protocols, and some repeat their counts in every event. The
// meter only returns what is new, so each token is counted once.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/token_usage.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {

class UsageMeter {
public:
    // Every answer needs its own meter. `request_id` is for the log. When a whole answer reports
    // nothing, the log gets an estimate for `question` and the answer.
    UsageMeter(std::string_view content_type, std::string request_id,
               std::shared_ptr<const std::string> question = nullptr);

    // Returns what these bytes add to the counts, often nothing. The answer may be cut anywhere.
    std::optional<core::TokenUsage> push(std::string_view bytes);
    // Returns what the end of the answer adds to the counts. A whole JSON answer is only read here.
    std::optional<core::TokenUsage> finish();

    // Returns the sum so far. Both counts are 0 when the upstream reported nothing.
    const core::TokenUsage& total() const { return total_; }

private:
    enum class Form { Unknown, Json, Events };

    bool read(std::string_view data);  // returns true when the data contains a usage
    std::optional<core::TokenUsage> added_since(const core::TokenUsage& before) const;

    std::string request_id_;
    std::shared_ptr<const std::string> question_;
    Form form_ = Form::Unknown;
    std::string json_;
    SseLineParser lines_;
    core::TokenUsage total_;
};

}  // namespace ravo::protocol
