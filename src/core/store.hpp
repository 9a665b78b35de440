// The small JSON files in which the user's keys, boxes, rules and profiles live.
//
// A missing file is an empty store. A file that can't be read or understood is reported once and
// read as empty. What can't be read is not written either: it may be whole, and readable in a
// moment. What makes no sense is kept beside its successor. So what the user had is never lost.
// Stores that several threads or programs change at once are SharedStores (core/shared_store.hpp).
#pragma once

#include <fmt/format.h>

#include "core/files.hpp"
#include "core/log.hpp"
#include "core/record.hpp"
#include "core/text.hpp"

namespace ravo::core {

struct StoreTexts {
    std::string_view unreadable;  // warnings
    std::string_view invalid;
};

// The `version` of a store file: any number is read, 1 is written.
struct StoreVersion {};

template <>
struct Codec<StoreVersion> {
    static Result<StoreVersion> read(const json::value& value) {
        if (auto version = from_value<std::uint32_t>(value); !version) return version.error();
        return StoreVersion();
    }
    static json::value write(StoreVersion) { return 1; }
};

// What is in the file. Every failure but a missing file is logged; only those of the operating
// system carry a code.
template <class T>
Result<T> read_store(const std::filesystem::path& path, const StoreTexts& texts) {
    const auto failed = [&](std::string_view message, const Error& error) {
        log::warning(message, {{"error", error.message}, {"path", path.string()}});
        return error;
    };
    const auto text = read_file(path);
    if (!text && text.error().is(std::errc::no_such_file_or_directory)) return text.error();
    if (!text) return failed(texts.unreadable, text.error());
    if (!is_utf8(*text)) return failed(texts.unreadable, {"the file is not valid UTF-8"});
    auto store = read_json<T>(*text);
    if (!store) return failed(texts.invalid, store.error());
    return store;
}

// The same, with `when_missing` in place of a file that is missing or of no use.
template <class T>
T load_store(const std::filesystem::path& path, const StoreTexts& texts, T when_missing = {}) {
    auto store = read_store<T>(path, texts);
    return store ? std::move(*store) : std::move(when_missing);
}

// Whether there may be a whole store in a file that can't be read.
inline bool hides_a_store(const Error& error) {
    return !error.is(std::errc::no_such_file_or_directory) && !error.is(std::errc::is_a_directory);
}

template <class T>
Result<void> save_store(const std::filesystem::path& path, const T& store) {
    if (auto made = make_directories(path.parent_path()); !made)
        return wrap(fmt::format("无法创建配置目录 {}", path.parent_path().string()), made.error());
    // Error texts of upstreams end up in stores, and one broken character would make the whole
    // file unreadable.
    const std::string text = to_utf8(write_json_file(store));
    const auto old = read_file(path);
    if (old && !read_json<T>(*old)) return replace_invalid_file(path, text);
    if (!old && hides_a_store(old.error()))
        return wrap(fmt::format("无法读取 {}", path.string()), old.error());
    return replace_file(path, text);
}

}  // namespace ravo::core
