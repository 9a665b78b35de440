#include "takeover/file_copies.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "core/text.hpp"

namespace ravo::takeover {

namespace fs = std::filesystem;

core::Result<std::optional<std::string>> read_owned_text(const fs::path& path) {
    auto text = core::read_file(path);
    if (text && core::is_utf8(*text)) return std::optional(std::move(*text));
    if (!text && text.error().is(std::errc::no_such_file_or_directory)) return std::nullopt;
    const std::string message = fmt::format("无法读取 {}", path.string());
    return text ? core::Error{message, "not UTF-8"} : core::wrap(message, text.error());
}

std::vector<fs::path> copies_of(const fs::path& path) {
    const std::string prefix = path.filename().string() + ".ravo-";
    std::vector<fs::path> copies;
    std::error_code error;
    for (fs::directory_iterator entry(path.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        if (name.starts_with(prefix) && name.ends_with(".bak")) copies.push_back(entry->path());
    }
    std::ranges::sort(copies);
    return copies;
}

std::optional<std::string> find_copy(const fs::path& path,
                                     const std::function<bool(const std::string&)>& is_it) {
    auto copies = copies_of(path);
    for (const auto& copy : std::views::reverse(copies))
        if (auto text = core::read_file(copy); text && is_it(*text)) return std::move(*text);
    return std::nullopt;
}

core::Result<void> replace_and_keep(const fs::path& path, const std::optional<std::string>& old,
                                    std::string_view text, OldCopy copy, const core::Clock& clock,
                                    const core::ReplaceTexts& texts) {
    if (old) {
        fs::path place;
        std::error_code ignored;
        auto number = core::unix_milliseconds(clock.utc());
        do place = fmt::format("{}.ravo-{}.bak", path.string(), number++);
        while (fs::exists(place, ignored));
        const auto kept = core::replace_file(place, *old);
        if (!kept && copy == OldCopy::Required)
            return core::wrap(fmt::format("无法备份 {}", path.string()), kept.error());
    }
    return core::replace_file(path, text, core::Access::OwnerOnly, texts);
}

}  // namespace ravo::takeover
