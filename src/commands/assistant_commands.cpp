#include "assistant/memory.hpp"
#include "assistant/quick_chat.hpp"
#include "assistant/turn.hpp"
#include "commands/table.hpp"

namespace ravo::commands {
namespace {

using app::AppRuntime;
using assistant::MeAuthMode, assistant::MeImage, assistant::MeView;
using core::Result;
using Text = std::optional<std::string>;

// ---- The assistant

class PageProgress : public assistant::ProgressSink {
public:
    explicit PageProgress(windowing::Shell& shell) : shell_(shell) {}
    void emit_step(const assistant::LoopNotice& notice) override {
        shell_.emit(assistant::kProgressEvent, core::to_value(notice));
    }

private:
    windowing::Shell& shell_;
};

net::Task<Result<MeView>> take_turn(Context context, bool zh, assistant::Turn action,
                                    MeAuthMode mode = MeAuthMode::Ask) {
    auto work = [context, zh, action = std::move(action), mode](std::stop_token ending) {
        PageProgress progress(context.shell);
        const assistant::TurnSettings settings{.zh = zh, .mode = mode, .ending = std::move(ending)};
        return assistant::turn(context.runtime, progress, action, settings);
    };
    co_return co_await context.runtime.threads().run(std::move(work));
}

MeAuthMode chosen_mode(std::optional<bool> auto_write, const Text& auth_mode) {
    if (auth_mode) return assistant::parse_auth_mode(*auth_mode);
    return auto_write.value_or(false) ? MeAuthMode::Auto : MeAuthMode::Ask;
}

net::Task<Result<MeView>> me_send(app::AppRuntime& runtime, windowing::Shell& shell,
                                  std::string message, std::optional<std::vector<MeImage>> images,
                                  const std::string& language, std::optional<bool> auto_write,
                                  Text auth_mode, Text command) {
    assistant::Send send{std::move(message), {}, std::move(command)};
    if (images) send.images = std::move(*images);
    return take_turn({runtime, shell}, assistant::is_zh(language), std::move(send),
                     chosen_mode(auto_write, auth_mode));
}
net::Task<Result<MeView>> me_confirm(app::AppRuntime& runtime, windowing::Shell& shell,
                                     const std::string& language, std::optional<bool> auto_write,
                                     Text auth_mode, Text command) {
    return take_turn({runtime, shell}, assistant::is_zh(language),
                     assistant::Confirm{std::move(command)}, chosen_mode(auto_write, auth_mode));
}
net::Task<Result<MeView>> me_dismiss(app::AppRuntime& runtime, windowing::Shell& shell,
                                     const std::string& language) {
    return take_turn({runtime, shell}, assistant::is_zh(language), assistant::Dismiss());
}

net::Task<void> me_stop(AppRuntime&) {
    assistant::stop_turns();
    co_return;
}

Result<MeView> me_status(AppRuntime& runtime) {
    return assistant::me_status(runtime.config_dir());
}
Result<MeView> me_clear(AppRuntime& runtime) {
    return assistant::me_clear(runtime.config_dir());
}
Result<MeView> me_truncate_last_turn(AppRuntime& runtime) {
    return assistant::me_truncate_last_turn(runtime.config_dir());
}
Result<MeView> me_set_place(AppRuntime& runtime, const std::string& mode, const Text& project,
                            const Text& language) {
    return assistant::me_set_place(runtime.config_dir(), mode, project,
                                   assistant::is_zh(language.value_or("zh")));
}
Result<MeView> me_create_project(AppRuntime& runtime, const std::string& name,
                                 const Text& language) {
    return assistant::me_create_project(runtime.config_dir(), name,
                                        assistant::is_zh(language.value_or("zh")));
}
std::vector<std::string> me_notes(AppRuntime& runtime) {
    return assistant::AssistantMemory::load(runtime.config_dir()).notes;
}
Result<std::vector<std::string>> me_forget(AppRuntime& runtime, const std::string& note) {
    return assistant::forget_note(runtime.config_dir(), note);
}
Result<void> me_open_dir(AppRuntime& runtime) {
    return assistant::me_open_dir(runtime.config_dir(), runtime.environment());
}

// ---- The quick chat

assistant::ChatHistory get_quick_chat_history(AppRuntime& runtime) {
    return assistant::load_history(runtime.config_dir());
}
Result<void> save_quick_chat_history(AppRuntime& runtime, const assistant::ChatHistory& history) {
    return assistant::save_history(runtime.config_dir(), history);
}
Result<void> clear_quick_chat_history(AppRuntime& runtime) {
    return assistant::clear_history(runtime.config_dir());
}
net::Task<Result<assistant::ChatReply>> quick_gateway_chat(
    AppRuntime& runtime, std::string message, Text provider_id,
    std::optional<std::vector<assistant::HistoryMsg>> history) {
    assistant::QuickChat chat{std::move(message), std::move(provider_id), {}};
    if (history) chat.history = std::move(*history);
    return assistant::quick_gateway_chat(runtime.config_store, std::move(chat));
}
net::Task<void> stop_quick_chat(AppRuntime&) {
    assistant::stop_quick_chats();
    co_return;
}

}  // namespace

std::span<const Command> assistant_commands() {
    static constexpr Command kCommands[] = {
        command<me_send>("me_send", "message", "images", "lang", "autoWrite", "authMode", "command")
            .window_only(),
        command<me_confirm>("me_confirm", "lang", "autoWrite", "authMode", "command").window_only(),
        command<me_dismiss>("me_dismiss", "lang").window_only(),
        command<me_stop>("me_stop").window_only(),
        command<me_status>("me_status").window_only(),
        command<me_clear>("me_clear").window_only(),
        command<me_truncate_last_turn>("me_truncate_last_turn").window_only(),
        command<me_set_place>("me_set_place", "mode", "project", "lang").window_only(),
        command<me_create_project>("me_create_project", "name", "lang").window_only(),
        command<me_notes>("me_notes").window_only(),
        command<me_forget>("me_forget", "note").window_only(),
        command<me_open_dir>("me_open_dir").window_only(),
        command<get_quick_chat_history>("get_quick_chat_history").window_only(),
        command<save_quick_chat_history>("save_quick_chat_history", "history").window_only(),
        command<clear_quick_chat_history>("clear_quick_chat_history").window_only(),
        command<stop_quick_chat>("stop_quick_chat").window_only(),
        command<quick_gateway_chat>("quick_gateway_chat", "message", "providerId", "history")
            .window_only(),
    };
    return kCommands;
}

}  // namespace ravo::commands
