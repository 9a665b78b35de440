// The small JSON files in which the user's keys, boxes, rules and profiles live.
//
// A missing file is an empty store. A file that can't be read or understood is reported once, read
// as empty, and moved aside before its successor is written: what the user had is never lost.
#pragma once

#include <fmt/format.h>

#include "core/files.hpp"
#include "core/log.hpp"
#include "core/record.hpp"

namespace ravo::core {

struct StoreTexts {
    std::string_view unreadable;  // warnings
    std::string_view invalid;
};

// What is in the file; `when_missing` when there is none or when it is of no use.
template <class T>
T load_store(const std::filesystem::path& path, const StoreTexts& texts, T when_missing = {}) {
    const auto text = read_file(path);
    if (!text) {
        if (!text.error().is(std::errc::no_such_file_or_directory))
            log::warning(texts.unreadable,
                         {{"error", text.error().message}, {"path", path.string()}});
        return when_missing;
    }
    auto store = read_json<T>(*text);
    if (store) return std::move(*store);
    log::warning(texts.invalid, {{"error", store.error().message}, {"path", path.string()}});
    return when_missing;
}

template <class T>
Result<void> save_store(const std::filesystem::path& path, const T& store) {
    if (auto made = make_directories(path.parent_path()); !made)
        return wrap(fmt::format("无法创建配置目录 {}", path.parent_path().string()), made.error());
    const auto old = read_file(path);
    const bool lost = old ? !read_json<T>(*old)
                          : !old.error().is(std::errc::no_such_file_or_directory) &&
                                !old.error().is(std::errc::is_a_directory);
    if (lost)
        if (auto aside = set_aside(path); !aside)
            return wrap(fmt::format("无法备份 {}", path.string()), aside.error());
    return replace_file(path, write_json_file(store));
}

}  // namespace ravo::core
