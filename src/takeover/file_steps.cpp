#include "takeover/file_steps.hpp"

#include <fmt/format.h>

namespace ravo::takeover {

namespace fs = std::filesystem;

core::Result<std::optional<std::string>> read_if_there(const fs::path& path) {
    std::error_code ignored;
    if (!fs::is_regular_file(path, ignored)) return std::nullopt;
    auto text = core::read_file(path);
    if (!text) return text.error();
    return std::optional(std::move(*text));
}

core::Result<Outcome> carry_out(const std::vector<FileStep>& steps) {
    for (const auto& step : steps) {
        const auto now = read_if_there(step.path);
        if (!now) return now.error();
        if (*now != step.before) return Outcome::Overtaken;
        if (step.after) {
            if (auto done = core::replace_file(step.path, *step.after, step.access); !done)
                return done.error();
            continue;
        }
        // Of a link that led nowhere the target goes, and the link stays.
        std::error_code error;
        fs::remove(fs::canonical(step.path, error), error);
        if (error)
            return core::wrap(fmt::format("无法删除 {}", step.path.string()),
                              core::system_error(error.value()));
    }
    return Outcome::Done;
}

}  // namespace ravo::takeover
