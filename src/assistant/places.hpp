// The places in which the assistant works, and what windows show of them: folders, projects and the
// chat.
#pragma once

#include "assistant/session.hpp"
#include "core/environment.hpp"

namespace ravo::assistant {

struct MeView {
    std::string mode;
    std::string project;
    std::vector<std::string> projects;
    std::string work_dir;
    std::string projects_root;
    std::string config_dir;
    std::vector<MeMessage> messages;
    std::optional<MePending> pending;
    // The command that waits, as people may read it; see core::revealed(). Empty when the answer
    // shows it already.
    std::string pending_revealed;

    static constexpr std::string_view record_name = "MeView";
    static constexpr auto fields = core::Fields{
        core::required("mode", &MeView::mode),
        core::required("project", &MeView::project),
        core::required("projects", &MeView::projects),
        core::required("work_dir", &MeView::work_dir),
        core::required("projects_root", &MeView::projects_root),
        core::required("config_dir", &MeView::config_dir),
        core::required("messages", &MeView::messages),
        core::optional("pending", &MeView::pending),
        core::required("pending_revealed", &MeView::pending_revealed),
    };
};

// Whether the language is Chinese, such as "zh-CN".
bool is_zh(std::string_view language);
inline std::string_view say(bool zh, std::string_view chinese, std::string_view english) {
    return zh ? chinese : english;
}

std::filesystem::path projects_root(const std::filesystem::path& config_dir);
// Returns the folder of the place. Creates the folder if it is missing.
core::Result<std::filesystem::path> ensure_work_dir(const std::filesystem::path& config_dir,
                                                    const MePlace& place);

// Returns the name of the place for the system prompt, such as `project "demo"`.
std::string place_line(bool zh, const MePlace& place);
MeView view_of(const std::filesystem::path& config_dir, const MeSession& session);

// Drops the command that waits for the user's nod. The answer that proposed the command still shows
// it. Returns false when no command waited, or when the answer only explained the command.
bool drop_pending(MeChat& chat);
// Drops the command that waits for the user's nod. If the model wanted to run the command, adds the
// reason to the chat.
void drop_pending_with_reason(MeChat& chat, std::string_view reason);

// What users do with a session. Each function returns the view after the change. Without a
// terminal, the user is in the window.
core::Result<MeView> me_status(const std::filesystem::path& config_dir,
                               const std::string& terminal = {});
core::Result<MeView> me_clear(const std::filesystem::path& config_dir);
core::Result<MeView> me_truncate_last_turn(const std::filesystem::path& config_dir);
// When the project name is invalid, the project stays the same.
core::Result<MeView> me_set_place(const std::filesystem::path& config_dir, std::string_view mode,
                                  const std::optional<std::string>& project, bool zh,
                                  const std::string& terminal = {});
core::Result<MeView> me_create_project(const std::filesystem::path& config_dir,
                                       std::string_view name, bool zh);

// Shows the folder in which the assistant works.
core::Result<void> me_open_dir(const std::filesystem::path& config_dir,
                               const core::Environment& environment);

}  // namespace ravo::assistant
