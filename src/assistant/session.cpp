#include "assistant/session.hpp"

#include <algorithm>

#include "core/store.hpp"

namespace ravo::assistant {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMostMessages = 80, kMostTerminals = 40;
constexpr core::StoreTexts kSessionTexts{"读取小ra会话失败，按空会话处理",
                                         "小ra会话不是合法 JSON，按空会话处理"};

// The single file in which earlier versions kept the place and its chat.
struct LegacySession {
    std::string mode = "project";
    std::string project = "default";
    std::vector<MeMessage> messages;
    std::optional<MePending> pending;

    static constexpr std::string_view record_name = "MeSession";
    static constexpr auto fields = core::Fields{
        core::defaulted("mode", &LegacySession::mode),
        core::defaulted("project", &LegacySession::project),
        core::defaulted("messages", &LegacySession::messages),
        core::defaulted("pending", &LegacySession::pending),
    };
};

// The places that terminals have chosen. The newest comes last.
struct TerminalPlaces {
    struct Entry {
        std::string terminal;
        MePlace place;

        static constexpr std::string_view record_name = "TerminalPlace";
        static constexpr auto fields = core::Fields{
            core::required("terminal", &Entry::terminal),
            core::required("place", &Entry::place),
        };
    };
    std::vector<Entry> terminals;

    static constexpr std::string_view record_name = "TerminalPlaces";
    static constexpr auto fields = core::Fields{
        core::defaulted("terminals", &TerminalPlaces::terminals),
    };
};

fs::path place_path(const fs::path& config_dir) {
    return config_dir / "me-place.json";
}

fs::path terminals_path(const fs::path& config_dir) {
    return config_dir / "me-terminals.json";
}

fs::path chat_path(const fs::path& config_dir, const MePlace& place) {
    const fs::path chats = config_dir / "me-chats";
    if (place.is_config()) return chats / "config.json";
    return chats / ("project-" + project_name_or("default", place.project) + ".json");
}

// Replaces invalid values, because users may edit the file by hand.
MePlace normalized(MePlace place) {
    if (!place.is_config()) place.mode = "project";
    place.project = project_name_or("default", place.project);
    return place;
}

MePlace load_place(const fs::path& config_dir, std::string_view terminal) {
    if (!terminal.empty()) {
        const auto stored =
            core::load_store<TerminalPlaces>(terminals_path(config_dir), kSessionTexts);
        for (const auto& each : stored.terminals)
            if (each.terminal == terminal) return normalized(each.place);
    }
    return normalized(core::load_store<MePlace>(place_path(config_dir), kSessionTexts));
}

core::Result<void> save_place(const fs::path& config_dir, const std::string& terminal,
                              const MePlace& place) {
    if (terminal.empty()) return core::save_store(place_path(config_dir), place);
    auto stored = core::load_store<TerminalPlaces>(terminals_path(config_dir), kSessionTexts);
    auto& terminals = stored.terminals;
    std::erase_if(terminals, [&](const auto& each) { return each.terminal == terminal; });
    if (terminals.size() == kMostTerminals) terminals.erase(terminals.begin());
    terminals.push_back({terminal, place});
    return core::save_store(terminals_path(config_dir), stored);
}

void migrate_legacy_session(const fs::path& config_dir) {
    const fs::path legacy = config_dir / "me-session.json";
    std::error_code error;
    if (fs::exists(place_path(config_dir), error) || !fs::exists(legacy, error)) return;
    auto session = core::load_store<LegacySession>(legacy, kSessionTexts);
    const MePlace place = normalized({session.mode, session.project});
    // The place is saved last, when the chat is safe. As long as no place is saved, the next load
    // tries again.
    if (core::save_store(chat_path(config_dir, place),
                         MeChat{std::move(session.messages), std::move(session.pending)}) &&
        core::save_store(place_path(config_dir), place))
        fs::rename(legacy, config_dir / "me-session.json.bak", error);
}

}  // namespace

core::Result<std::string> sanitize_project_name(std::string_view name) {
    name = core::trim(name);
    if (name.empty()) return core::Error{"项目名是空的"};
    if (core::count_characters(name) > 40) return core::Error{"项目名太长了"};
    if (name.starts_with('.')) return core::Error{"项目名不能以点开头"};
    if (name.find_first_of(std::string_view("/\\\0", 3)) != std::string_view::npos)
        return core::Error{"项目名不能带路径"};
    for (std::size_t i = 0; i < name.size(); ++i) {
        const auto byte = static_cast<unsigned char>(name[i]);
        // The control characters U+0080 to U+009F take two bytes.
        const bool control =
            byte < 0x20 || byte == 0x7F ||
            (byte == 0xC2 && i + 1 < name.size() && static_cast<unsigned char>(name[i + 1]) < 0xA0);
        if (control) return core::Error{"项目名含有控制字符"};
    }
    return std::string(name);
}

std::string project_name_or(std::string_view otherwise, std::string_view name) {
    auto project = sanitize_project_name(name);
    return project ? std::move(*project) : std::string(otherwise);
}

MeSession load_session(const fs::path& config_dir, std::string terminal) {
    migrate_legacy_session(config_dir);
    const MePlace place = load_place(config_dir, terminal);
    return {place, load_chat(config_dir, place), std::move(terminal)};
}

core::Result<void> save_session(const fs::path& config_dir, const MeSession& session) {
    if (auto saved = save_place(config_dir, session.terminal, session.place); !saved) return saved;
    return save_chat(config_dir, session.place, session.chat);
}

core::Result<MeChat> read_chat(const fs::path& config_dir, const MePlace& place) {
    auto chat = core::read_store<MeChat>(chat_path(config_dir, place), kSessionTexts);
    if (!chat && (!chat.error().code || !core::hides_a_store(chat.error()))) return MeChat();
    return chat;
}

MeChat load_chat(const fs::path& config_dir, const MePlace& place) {
    auto chat = read_chat(config_dir, place);
    return chat ? std::move(*chat) : MeChat();
}

core::Result<void> save_chat(const fs::path& config_dir, const MePlace& place, MeChat chat) {
    auto& messages = chat.messages;
    if (messages.size() > kMostMessages)
        messages.erase(messages.begin(), messages.end() - kMostMessages);
    bool newest = true;
    for (auto message = messages.rbegin(); message != messages.rend(); ++message)
        if (message->role == "user" && !message->images.empty() && !std::exchange(newest, false))
            message->images.clear();
    return core::save_store(chat_path(config_dir, place), chat);
}

void push_message(MeChat& chat, std::string role, std::string content, std::vector<MeStep> steps,
                  std::vector<MeImage> images, const core::Clock& clock) {
    const std::int64_t now = core::unix_milliseconds(clock.utc());
    const std::string place = "-" + std::to_string(chat.messages.size());
    const auto is_taken = [&](std::int64_t time) {
        const std::string id = std::to_string(time) + place;
        return std::any_of(chat.messages.begin(), chat.messages.end(),
                           [&](const MeMessage& message) { return message.id == id; });
    };
    // The id has the time and the number of messages in the chat. When messages were removed, an
    // old message may already have the same id. Then a later time is used.
    std::int64_t time = now;
    while (is_taken(time)) ++time;
    chat.messages.push_back({std::to_string(time) + place, std::move(role), std::move(content),
                             std::move(images), std::move(steps), now});
}

SessionLock::SessionLock(const fs::path& config_dir) {
    static std::mutex mutex;
    here_ = std::unique_lock(mutex);
    if (!core::make_directories(config_dir)) return;
    if (auto lock = core::FileLock::acquire(config_dir / ".me-place.json.lock"))
        elsewhere_ = std::move(*lock);
}

}  // namespace ravo::assistant
