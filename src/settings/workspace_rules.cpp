#include "settings/workspace_rules.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::settings {
namespace {

constexpr std::string_view kAgentsDocument = "AGENTS.md";
constexpr std::string_view kMapDocument = "docs/MAP.md";

std::vector<DocHabit>::iterator find_habit(std::vector<DocHabit>& habits, std::string_view path) {
    return std::find_if(habits.begin(), habits.end(), [&](const DocHabit& habit) {
        return core::equal_ignoring_case(habit.path, path);
    });
}

}  // namespace

std::vector<DocHabit> default_doc_habits() {
    return {{true, std::string(kAgentsDocument), ""}, {true, std::string(kMapDocument), ""}};
}

void WorkspaceRules::normalize() {
    const std::string_view old_path = core::trim(map_doc_path);
    if (map_doc_enabled || !old_path.empty()) {
        const std::string path(old_path.empty() ? kMapDocument : old_path);
        const auto habit = find_habit(doc_habits, path);
        if (habit == doc_habits.end())
            doc_habits.push_back({map_doc_enabled, path, ""});
        else if (map_doc_enabled)
            habit->enabled = true;
    }
    map_doc_enabled = false;
    map_doc_path.clear();

    for (auto& habit : doc_habits) {
        habit.path = std::string(core::trim(habit.path));
        habit.note = std::string(core::trim(habit.note));
    }
    std::erase_if(doc_habits, [](const DocHabit& habit) { return habit.path.empty(); });
    if (doc_habits.empty()) {
        doc_habits = default_doc_habits();
    } else if (const auto agents = find_habit(doc_habits, kAgentsDocument);
               agents != doc_habits.end()) {
        std::rotate(doc_habits.begin(), agents, agents + 1);
    } else {
        doc_habits.insert(doc_habits.begin(), {false, std::string(kAgentsDocument), ""});
    }

    notify_webhook = std::string(core::trim(notify_webhook));
    inject_template = std::string(core::trim(inject_template));
    if (inject_template == kBuiltinDocTemplate) inject_template.clear();
}

}  // namespace ravo::settings
