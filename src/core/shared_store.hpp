// A store file that many threads, and other programs too, read and change at the same time.
//
//     SharedStore<ClientKeysFile> keys(directory);
//     keys.read([](const ClientKeysFile& file) { return enabled_key_strings(file.keys); });
//     keys.count([&](ClientKeysFile& file) { return record_request(file.keys, ...); });
//     auto stored = keys.edit([&](ClientKeysFile& file) -> Result<ClientKey> { ... });
//
// Reading and counting touch memory alone. An edit is a function, applied to the newest content
// whoever wrote it: no edit undoes another one, and usage that is counted meanwhile stays. Counted
// usage reaches the file with the next edit or sync(), which is to be called every few seconds and
// before the program ends. The other operations may wait for the disk: keep them off the network
// loops.
//
// The content is a record with `file_name` and `texts`; a new one stands for a missing file. It may
// have two more members:
//     complete()              adds what a file that was written by hand may lack;
//     add_usage(now, before)  adds what was counted between two states of one content, which differ
//                             in nothing but usage.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <type_traits>
#include <vector>

#include "core/guarded.hpp"
#include "core/store.hpp"

namespace ravo::core {

template <class Content>
class SharedStore {
public:
    // Without a directory the content lives in memory alone.
    explicit SharedStore(const std::optional<std::filesystem::path>& directory) {
        if (!directory) return;
        path_ = *directory / Content::file_name;
        take_over_file();
    }

    template <class Function>
    auto read(Function&& function) const {
        return state_.read([&](const State& state) { return function(state.content); });
    }
    Content copy() const {
        return read([](const Content& content) { return content; });
    }

    // `record` changes nothing but usage, and tells whether it did.
    template <class Function>
    bool count(Function&& record) {
        return state_.write([&](State& state) {
            const bool counted = record(state.content);
            if (counted) ++state.unsaved;
            return counted;
        });
    }

    // `change` takes the content and returns a Result, which is also that of the edit. When it
    // fails, or saving does, nothing has changed.
    template <class Function>
    std::invoke_result_t<Function, Content&> edit(Function&& change) {
        std::lock_guard one_at_a_time(edits_);
        const auto lock = lock_file();
        take_over_file();
        return save(change);
    }

    // For what must hold even while the disk is full: changes the content at once and the file
    // with the next edit or sync. `change` tells whether there was anything to do; it may be
    // applied again, to newer content of the file.
    bool amend(std::function<bool(Content&)> change) {
        std::lock_guard one_at_a_time(edits_);
        Content content = state_.read([](const State& state) { return state.saved; });
        if (!change(content)) return false;
        replace_saved(std::move(content));
        state_.write([](State& state) { ++state.unsaved; });
        amendments_.push_back(std::move(change));
        return true;
    }

    // Takes over what other programs wrote and writes what is not in the file yet. After a failure
    // it is still unsaved.
    Result<void> sync() {
        std::lock_guard one_at_a_time(edits_);
        const auto unsaved = [&] {
            return state_.read([](const State& state) { return state.unsaved > 0; });
        };
        if (!unsaved() && FileStamp::of(path_) == seen_) return {};
        const auto lock = lock_file();
        take_over_file();
        if (!unsaved()) return {};
        return save([](Content&) -> Result<void> { return {}; });
    }

private:
    struct State {
        Content content;
        Content saved;              // the same without the usage that the file lacks
        std::uint64_t unsaved = 0;  // changes of `content` since it was last saved
    };

    // File systems without locks exist; there an edit goes on without one.
    Result<FileLock> lock_file() const {
        if (path_.empty()) return Error{"no file"};
        if (auto made = make_directories(path_.parent_path()); !made) return made.error();
        return FileLock::acquire(path_.parent_path() / ("." + path_.filename().string() + ".lock"));
    }

    void take_over_file() {
        const auto stamp = FileStamp::of(path_);
        if (stamp == seen_) return;
        auto theirs = read_store<Content>(path_, Content::texts);
        // What the system could not read may be readable later: look again next time.
        const bool settled = theirs || !theirs.error().code;
        seen_ = settled ? stamp : std::nullopt;
        // A file that went away or is of no use: ours is better, and is written with the next save.
        if (!theirs) return;
        if constexpr (requires { theirs->complete(); }) theirs->complete();
        for (const auto& amendment : amendments_) amendment(*theirs);
        replace_saved(std::move(*theirs));
    }

    void replace_saved(Content saved) {
        Content content = saved;
        state_.write([&](State& state) {
            add_usage(content, state.content, state.saved);
            state.content = std::move(content);
            state.saved = std::move(saved);
        });
    }

    template <class Function>
    std::invoke_result_t<Function, Content&> save(Function&& change) {
        const State before = state_.copy();
        Content content = before.content;
        auto result = change(content);
        if (!result) return result;
        if (!path_.empty()) {
            if (auto saved = save_store(path_, content); !saved) return saved.error();
            seen_ = FileStamp::of(path_);
        }
        amendments_.clear();
        Content next = content;
        state_.write([&](State& state) {
            add_usage(next, state.content, before.content);
            state.content = std::move(next);
            state.saved = std::move(content);
            state.unsaved -= before.unsaved;
        });
        return result;
    }

    static void add_usage(Content& to, const Content& now, const Content& before) {
        if constexpr (requires { to.add_usage(now, before); }) to.add_usage(now, before);
    }

    std::filesystem::path path_;
    Guarded<State> state_;

    std::mutex edits_;  // held from copy to hand-over; guards what follows
    std::optional<FileStamp> seen_;
    std::vector<std::function<bool(Content&)>> amendments_;  // not in the file yet
};

}  // namespace ravo::core
