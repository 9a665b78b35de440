// Small JSON files for the user's keys, boxes, rules and profiles.
//
// Nothing that the user had is ever lost. A missing file is an empty store. A file that can't be
// read counts as empty too, but it is not replaced: it may be readable again in a moment. A file
// with invalid content is kept beside the new one. Both cases are logged. If several threads or
// programs change a store at once, use SharedStore (core/shared_store.hpp).
#pragma once

#include <fmt/format.h>

#include "core/files.hpp"
#include "core/log.hpp"
#include "core/record.hpp"
#include "core/text.hpp"

namespace ravo::core {

struct StoreTexts {
    std::string_view unreadable;  // both are texts for the log
    std::string_view invalid;
};

// The `version` of a store file. Any number can be read, but 1 is always written.
struct StoreVersion {};

template <>
struct Codec<StoreVersion> {
    static Result<StoreVersion> read(const json::value& value) {
        if (auto version = from_value<std::uint32_t>(value); !version) return version.error();
        return StoreVersion();
    }
    static json::value write(StoreVersion) { return 1; }
};

// Reads the store. Every failure except a missing file is logged. Only failures of the operating
// system have an error code.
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

// Reads the store, or returns `when_missing` when the file is missing or can't be used.
template <class T>
T load_store(const std::filesystem::path& path, const StoreTexts& texts, T when_missing = {}) {
    auto store = read_store<T>(path, texts);
    return store ? std::move(*store) : std::move(when_missing);
}

// Returns whether a file that can't be read may still contain a store.
inline bool hides_a_store(const Error& error) {
    return !error.is(std::errc::no_such_file_or_directory) && !error.is(std::errc::is_a_directory);
}

template <class T>
Result<void> save_store(const std::filesystem::path& path, const T& store) {
    if (auto made = make_directories(path.parent_path()); !made)
        return wrap(fmt::format("无法创建配置目录 {}", path.parent_path().string()), made.error());
    // Stores contain error texts of upstreams. One invalid character would make the whole file
    // invalid.
    const std::string text = to_utf8(write_json_file(store));
    const auto old = read_file(path);
    if (old && !read_json<T>(*old)) return replace_invalid_file(path, text);
    if (!old && hides_a_store(old.error()))
        return wrap(fmt::format("无法读取 {}", path.string()), old.error());
    return replace_file(path, text);
}

}  // namespace ravo::core
