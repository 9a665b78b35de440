// A store file that many threads, and other programs too, read and change at the same time.
//
//     SharedStore<ClientKeysFile> keys(directory);
//     keys.read([](const ClientKeysFile& file) { return enabled_key_strings(file.keys); });
//     keys.count([&](ClientKeysFile& file) { return record_request(file.keys, ...); });
//     auto stored = keys.edit([&](ClientKeysFile& file) -> Result<ClientKey> { ... });
//
// Reading is never out of date: it asks whether the file has changed, and reads the file when it
// has. An edit is a function, applied to the newest content of any program: no edit undoes
// another one, and usage that is counted meanwhile stays. Counted usage reaches the file with the
// next edit or sync(), which is to be called every few seconds and before the program ends. Only
// edit() and sync() wait, for the disk and for other programs: keep them off the network loops.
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
#include "core/watched_file.hpp"

namespace ravo::core {

template <class Content>
class SharedStore {
public:
    // Without a directory the content lives in memory alone.
    explicit SharedStore(const std::optional<std::filesystem::path>& directory)
        : path_(directory ? *directory / Content::file_name : std::filesystem::path()),
          file_(path_) {
        follow_file();
    }

    template <class Function>
    auto read(Function&& function) const {
        follow_file();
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
        const auto lock = lock_file(kPatience);
        if (!lock) return lock.error();
        const std::lock_guard one_at_a_time(edits_);
        if (auto newest = follow_file(Look::Again); !newest) return newest.error();
        return save(change);
    }

    // For what must hold even while the disk is full: changes the content at once and the file
    // with the next edit or sync. `change` tells whether there was anything to do; it may be
    // applied again, to newer content of the file.
    bool amend(std::function<bool(Content&)> change) {
        return state_.write([&](State& state) {
            Content saved = state.saved;
            if (!change(saved)) return false;
            state.amendments.push_back(std::move(change));  // the last to be applied
            replace_saved(state, std::move(saved), state.saved);
            ++state.unsaved;
            return true;
        });
    }

    // Writes what is not in the file yet. After a failure it is still unsaved. Another program
    // that uses the file is waited for as long as `patience` says.
    Result<void> sync(std::chrono::milliseconds patience = kPatience) {
        const auto unsaved = [&] {
            return state_.read([](const State& state) { return state.unsaved > 0; });
        };
        if (auto newest = follow_file(Look::Again); !newest || !unsaved()) return newest;
        const auto lock = lock_file(patience);
        if (!lock) return lock.error();
        const std::lock_guard one_at_a_time(edits_);
        if (auto newest = follow_file(Look::Again); !newest || !unsaved()) return newest;
        return save([](Content&) -> Result<void> { return {}; });
    }

private:
    struct State {
        Content content;
        Content saved;              // the same without the usage that the file lacks
        std::uint64_t unsaved = 0;  // changes of `content` since it was last saved
        std::vector<std::function<bool(Content&)>> amendments;  // not in the file yet

        std::optional<FileStamp> seen;        // the file that `saved` came from or went to
        std::optional<FileStamp> unreadable;  // one that the system could not read
        bool saving = false;                  // the file is being replaced by `content`
    };
    // Whether a file that could not be read before is tried again. What will be written must start
    // from what the disk holds, even if the system told of no change.
    enum class Look { Once, Again };

    Result<std::optional<FileLock>> lock_file(std::chrono::milliseconds patience) const {
        if (path_.empty()) return std::optional<FileLock>();
        return FileLock::where_possible(
            path_.parent_path() / ("." + path_.filename().string() + ".lock"), patience);
    }

    // Takes over what other programs wrote. Fails when it is there and can't be read now: then
    // nothing may take its place either.
    Result<void> follow_file(Look look = Look::Once) const {
        Result<void> newest;
        if (path_.empty()) return newest;
        const bool will_write = look == Look::Again;
        for (;; look = Look::Once) {
            const auto stamp = will_write ? FileStamp::of(path_) : file_.stamp();
            const auto [known, seen] = state_.read([&](const State& state) {
                const bool given_up = stamp == state.unreadable && look == Look::Once;
                return std::pair(stamp == state.seen || given_up || state.saving, state.seen);
            });
            if (known) return newest;
            auto theirs = read_store<Content>(path_, Content::texts);
            const bool hidden = !theirs && theirs.error().code && hides_a_store(theirs.error());
            newest = hidden ? Result<void>(theirs.error()) : Result<void>();
            if constexpr (requires { theirs->complete(); })
                if (theirs) theirs->complete();
            state_.write([&, &seen = seen](State& state) {
                if (state.saving || state.seen != seen) return;  // another thread was faster
                const bool passing = !theirs && theirs.error().code;
                (passing ? state.unreadable : state.seen) = stamp;
                // A file that went away or is of no use: ours is better, and is written with the
                // next save.
                if (theirs) replace_saved(state, std::move(*theirs), state.saved);
            });
        }
    }

    // `before` is what `state.content` grew from by counting.
    static void replace_saved(State& state, Content saved, const Content& before) {
        for (const auto& amendment : state.amendments) amendment(saved);
        Content content = saved;
        if constexpr (requires { content.add_usage(state.content, before); })
            content.add_usage(state.content, before);
        state.content = std::move(content);
        state.saved = std::move(saved);
    }

    Result<void> write_file(const Content& content) const {
        return path_.empty() ? Result<void>() : save_store(path_, content);
    }

    template <class Function>
    std::invoke_result_t<Function, Content&> save(Function&& change) {
        const State before = state_.write([](State& state) {
            state.saving = true;
            return state;
        });
        struct Done {
            Guarded<State>& state;
            ~Done() {
                state.write([](State& state) { state.saving = false; });
            }
        } const done{state_};
        Content content = before.content;
        auto result = change(content);
        if (!result) return result;
        if (auto written = write_file(content); !written) return written.error();
        state_.write([&](State& state) {
            if (!path_.empty()) state.seen = FileStamp::of(path_);
            const auto written = state.amendments.begin() + before.amendments.size();
            state.amendments.erase(state.amendments.begin(), written);
            replace_saved(state, std::move(content), before.content);
            state.unsaved -= before.unsaved;
        });
        return result;
    }

    const std::filesystem::path path_;
    const WatchedFile file_;
    mutable Guarded<State> state_;  // never held during a wait
    std::mutex edits_;              // where there are no locks on files
};

}  // namespace ravo::core
