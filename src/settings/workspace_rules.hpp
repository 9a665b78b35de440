// The user's rules for coding agents, and the documents that agents must keep up to date.
// gateway/protocol/workspace_injection.hpp adds them to requests.
#pragma once

#include <string>
#include <vector>

#include "core/record.hpp"

namespace ravo::settings {

struct DocHabit {
    bool enabled = true;
    std::string path;  // relative to the agent's working folder
    std::string note;

    static constexpr std::string_view record_name = "DocHabit";
    static constexpr auto fields = core::Fields{
        core::defaulted("enabled", &DocHabit::enabled),
        core::required("path", &DocHabit::path),
        core::defaulted("note", &DocHabit::note),
    };
};

// Returns "AGENTS.md" and "docs/MAP.md".
std::vector<DocHabit> default_doc_habits();

inline constexpr std::string_view kBuiltinRulesText =
    "用用户本次消息的语言回复。\n"
    "只做当前要求的事；要扩大范围时先说明。\n"
    "先查已有材料再动手。不知道就说明不知道，不要编造文件、接口、数据或已经完成的结果。\n"
    "声称完成前先核对自己做过的改动；核不出就标明未核实。\n"
    "未经明确要求，不要提交、推送、删除，也不要向外发送消息。\n";

// Used when inject_template is empty. "{docs}" is replaced by the list of documents.
inline constexpr std::string_view kBuiltinDocTemplate =
    "[RAVO 文档习惯]\n"
    "适用范围：仅当本次会改代码或项目结构时维护下列文档；打开网页、查资料、读写用户点名的文件等任务"
    "不要被文档门禁打断。\n"
    "开干：若会改代码，先读下列文档；不存在可边做边补，不要只宣布「先建文档」就结束本轮。\n"
    "收工：若本次改动了代码/结构，总结前用写入工具把变动写回下列文档。\n"
    "{docs}";

struct WorkspaceRules {
    bool enabled = false;
    std::string rules_text{kBuiltinRulesText};
    std::vector<DocHabit> doc_habits = default_doc_habits();
    bool docs_enabled = true;  // works even when `enabled` is false
    bool notify_enabled = false;
    std::string notify_webhook;
    std::string inject_template;
    // Older versions stored one map document here. normalize() moves it to the list of documents.
    bool map_doc_enabled = false;
    std::string map_doc_path;

    // Cleans up the record. Calling it twice changes nothing more. After that, the first document
    // is always "AGENTS.md".
    void normalize();

    static constexpr std::string_view record_name = "WorkspaceRules";
    static constexpr auto fields = core::Fields{
        core::defaulted("enabled", &WorkspaceRules::enabled),
        core::defaulted("rules_text", &WorkspaceRules::rules_text, ""),
        core::defaulted("doc_habits", &WorkspaceRules::doc_habits,
                        std::initializer_list<DocHabit>{}),
        core::defaulted("docs_enabled", &WorkspaceRules::docs_enabled),
        core::defaulted("notify_enabled", &WorkspaceRules::notify_enabled)
            .alias("dingtalk_enabled"),
        core::defaulted("notify_webhook", &WorkspaceRules::notify_webhook)
            .alias("dingtalk_webhook"),
        core::defaulted("inject_template", &WorkspaceRules::inject_template),
        core::defaulted("map_doc_enabled", &WorkspaceRules::map_doc_enabled).only_read(),
        core::defaulted("map_doc_path", &WorkspaceRules::map_doc_path).only_read(),
    };
};

}  // namespace ravo::settings
