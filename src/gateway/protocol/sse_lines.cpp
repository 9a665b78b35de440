/*
 * Cuts incoming bytes into lines and writes events as text. Bytes wait in one buffer until their
 * line end arrives, and a line is converted to UTF-8 only when it is taken out, so a character cut
 * between two pushes stays whole.
 */
#include "gateway/protocol/sse_lines.hpp"

#include <utility>

#include "core/text.hpp"

namespace ravo::protocol {

std::vector<std::string> SseLineParser::push(std::string_view bytes) {
    std::vector<std::string> lines;
    for (std::size_t end; (end = bytes.find('\n')) != std::string_view::npos;
         bytes.remove_prefix(end + 1)) {
        buffer_ += bytes.substr(0, end);
        // The carriage return may have come with an earlier piece, so the buffer is checked and
        // not `bytes`.
        if (buffer_.ends_with('\r')) buffer_.pop_back();
        if (!buffer_.empty()) lines.push_back(core::to_utf8(buffer_));
        buffer_.clear();
    }
    buffer_ += bytes;
    // Only an unfinished line is measured. After a drop, the same line goes on with the next
    // bytes.
    if (buffer_.size() > kLongestLine) buffer_ = {};
    return lines;
}

std::string SseLineParser::take_rest() {
    return core::to_utf8(std::exchange(buffer_, {}));
}

std::string_view data_of_line(std::string_view line) {
    constexpr std::string_view kData = "data:";
    line = core::trim(line);
    if (line.starts_with(kData)) return core::trim(line.substr(kData.size()));
    return line.starts_with('{') ? line : std::string_view();
}

std::string format_sse_data(const json::value& event) {
    std::string frame;
    const auto type = core::as_text(core::find(&event, "type")).value_or("");
    if (!type.empty() && type.find_first_of("\r\n") == type.npos) {
        frame += "event: ";
        frame += type;
        frame += '\n';
    }
    return frame + "data: " + core::write_sorted(event) + "\n\n";
}

}  // namespace ravo::protocol
