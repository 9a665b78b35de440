#include "takeover/workbuddy_config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::takeover::workbuddy {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

constexpr std::string_view kList = "models.json";
constexpr std::string_view kOwner = "ravo-v1";

bool is_ours(const json::value& entry) {
    return core::as_text(core::find(&entry, "ravoOwner")) == kOwner;
}

std::string_view text_in(const json::value& entry, std::string_view key) {
    return core::as_text(core::find(&entry, key)).value_or("");
}

bool has_id(const json::array& entries, std::string_view id) {
    return std::any_of(entries.begin(), entries.end(), [&](const json::value& entry) {
        return core::as_text(core::find(&entry, "id")) == id;
    });
}

// Returns the list of models. It is the document itself, or the member "models" of an object.
Result<json::array*> entries_of(json::value& document) {
    if (auto* array = document.if_array()) return array;
    json::value* models = core::find(&document, "models");
    if (!models) return Error{"WorkBuddy models.json 缺少 models 数组"};
    if (!models->is_array()) return Error{"WorkBuddy models 不是数组"};
    return &models->get_array();
}

// Fails when the text is not valid JSON. WorkBuddy may accept it, for example with comments. If we
// wrote the file, the comments would be lost. An empty file counts as an empty list.
Result<json::value> open_list(const fs::path& path, const std::string& text) {
    auto list = core::parse_foreign_json(core::trim(text).empty() ? "[]" : text);
    if (list) return list;
    return core::wrap(fmt::format("{} 不是合法 JSON，已中止写入以免覆盖原文件", path.string()),
                      list.error());
}

json::array entries_that(const json::array& entries, bool are_ours) {
    json::array chosen;
    for (const auto& entry : entries)
        if (is_ours(entry) == are_ours) chosen.push_back(entry);
    return chosen;
}

std::string text_of(const json::value& document) {
    return core::write_foreign_json(document) + "\n";
}

// Returns the text with these entries in place of ours. The text keeps its layout when no entry
// changes.
Result<std::string> with_entries(const fs::path& path, const std::string& text,
                                 const json::array& ours) {
    auto document = open_list(path, text);
    if (!document) return document.error();
    const auto entries = entries_of(*document);
    if (!entries) return entries.error();
    json::array merged = entries_that(**entries, false);
    const json::array owned_by_user = merged;
    for (const auto& entry : ours)
        if (!has_id(owned_by_user, text_in(entry, "id"))) merged.push_back(entry);
    if (merged == **entries) return text;
    **entries = std::move(merged);
    return text_of(*document);
}

json::array entries_for(const Situation& situation) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    json::array entries;
    for (const auto& model : public_models(situation))
        entries.push_back({{"apiKey", gateway.client_key},
                           {"id", model.id},
                           {"name", model.id},
                           {"ravoOwner", kOwner},
                           {"supportsImages", false},
                           {"supportsToolCall", !model.chat_only},
                           {"url", gateway.chat_completions},
                           {"vendor", "Custom"}});
    return entries;
}

// Returns the text without our entries. Returns nothing when a takeover has made the file and
// nothing else is in it.
Result<FileText> without_ours(const fs::path& path, const std::string& text,
                              bool made_by_takeover) {
    // A list without our entries needs no change, even if it is not valid JSON.
    if (!core::contains(text, kOwner)) return FileText(text);
    auto left = with_entries(path, text, {});
    if (!left) return left.error();
    return made_by_takeover && *left == text_of(json::array()) ? FileText()
                                                               : FileText(std::move(*left));
}

bool has_ours(const std::string& text, const Situation&) {
    auto document = core::parse_foreign_json(text);
    const auto entries = document ? entries_of(*document) : document.error();
    return entries && std::ranges::any_of(**entries, is_ours);
}

Result<fs::path> list_folder(const User& user) {
    if (user.home.empty()) return Error{"无法解析 WorkBuddy models.json 路径"};
    const std::string named = user.environment.get("WORKBUDDY_CONFIG_DIR").value_or("");
    const std::string_view folder = core::trim(named);
    return folder.empty() ? user.home / ".workbuddy" : fs::path(folder);
}

}  // namespace

Result<std::vector<BorrowedFiles>> files(const User& user) {
    const auto folder = list_folder(user);
    if (!folder) return folder.error();
    const fs::path path = *folder / kList;
    const auto take_over = [path](const FileText& now, const Situation& situation) {
        return with_entries(path, now.value_or(""), entries_for(situation));
    };
    const auto give_back = [path](const std::string& now, const Replaced* replaced,
                                  const Situation&) {
        return without_ours(path, now, !replaced || !replaced->before);
    };
    return std::vector{BorrowedFiles{
        "WorkBuddy", *folder, {{kList, core::Access::OwnerOnly, take_over, give_back, has_ours}}}};
}

Result<Drift> drift(const Situation& situation) {
    const auto folder = list_folder(situation.user);
    if (!folder) return Drift({"无法解析 WorkBuddy 路径"});
    const auto text = core::read_file(*folder / kList);
    if (!text && text.error().is(std::errc::no_such_file_or_directory))
        return Drift({"models.json 不存在"});
    if (!text) return text.error();
    auto document = core::parse_json(*text);
    if (!document) return document.error();
    const auto entries = entries_of(*document);

    const json::array ours = entries ? entries_that(**entries, true) : json::array();
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    const auto models = public_models(situation);
    std::vector<std::string> findings;
    for (const auto& entry : ours) {
        const std::string_view id = text_in(entry, "id");
        if (std::ranges::find(models, id, &RavoModelSpec::id) == models.end())
            findings.push_back(fmt::format("多余模型 {}", id));
        if (text_in(entry, "apiKey") != gateway.client_key)
            findings.push_back(fmt::format("{} 的 API Key 已改动", id));
        if (text_in(entry, "url") != gateway.chat_completions)
            findings.push_back(fmt::format("{} 的 URL 已改动", id));
    }
    for (const auto& model : models)
        if (!has_id(ours, model.id)) findings.push_back(fmt::format("缺少模型 {}", model.id));
    return Drift(findings);
}

}  // namespace ravo::takeover::workbuddy
