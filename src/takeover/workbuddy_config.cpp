#include "takeover/workbuddy_config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/json.hpp"
#include "core/text.hpp"
#include "takeover/file_copies.hpp"

namespace ravo::takeover::workbuddy {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

constexpr std::size_t kKeptCopies = 5;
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

// Parses the text of the file. An empty file counts as an empty list.
Result<json::value> read_list(const std::string& text) {
    return core::parse_foreign_json(core::trim(text).empty() ? "[]" : text);
}

// Fails when the file is not valid JSON. WorkBuddy may accept such a file, for example with
// comments. If we wrote the file, the comments would be lost.
Result<json::value> open_list(const fs::path& path, const std::string& text) {
    auto list = read_list(text);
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

// Returns the entries that a takeover wrote. There are none if the text is not a valid list.
json::array ours_in(const std::string& text) {
    auto document = read_list(text);
    const auto entries = document ? entries_of(*document) : document.error();
    return entries ? entries_that(**entries, true) : json::array();
}

// Whether `before` is the user's own text, and a takeover changed it to `after`.
bool is_takeover_of(const std::string& before, const std::string& after) {
    auto document = read_list(before);
    const auto entries = document ? entries_of(*document) : document.error();
    const json::array ours = ours_in(after);
    if (!entries || ours.empty() || !entries_that(**entries, true).empty()) return false;
    (*entries)->insert((*entries)->end(), ours.begin(), ours.end());
    return text_of(*document) == after;
}

bool is_users_own(const std::string& copy) {
    return ours_in(copy).empty();
}

// Removes old copies of the file. The newest copy of the user's own list always stays. So do all
// copies that are not valid JSON.
void drop_old_copies(const fs::path& path) {
    auto copies = copies_of(path);
    const auto newest = std::ranges::find_if(copies.rbegin(), copies.rend(), [](const auto& copy) {
        const auto text = core::read_file(copy);
        return text && read_list(*text) && is_users_own(*text);
    });
    if (newest != copies.rend()) copies.erase(std::next(newest).base());
    std::erase_if(copies, [](const fs::path& copy) {
        const auto text = core::read_file(copy);
        return !text || !read_list(*text);
    });
    std::error_code ignored;
    for (std::size_t i = 0; i + kKeptCopies < copies.size(); ++i) fs::remove(copies[i], ignored);
}

// Returns the text that the file gets when a takeover ends. This is the user's old text, or the
// present list without our entries if the list was edited since. Unset when there was no file
// before the takeover.
FileText text_before_takeover(const fs::path& path, const std::string& now,
                              const json::value& rest) {
    const auto before =
        find_copy(path, [&](const std::string& copy) { return is_takeover_of(copy, now); });
    if (before) return before;
    const bool was_there = find_copy(path, is_users_own).has_value();
    return !was_there && rest == json::array() ? FileText() : text_of(rest);
}

}  // namespace

Result<void> check(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    if (!file) return Error{"无法解析 WorkBuddy models.json 路径"};
    const auto text = read_owned_text(*file);
    if (!text) return text.error();
    auto document = open_list(*file, text->value_or(""));
    if (!document) return document.error();
    const auto entries = entries_of(*document);
    return entries ? Result<void>() : entries.error();
}

Result<void> apply(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    if (!file) return Error{"无法解析 WorkBuddy models.json 路径"};
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    const auto synced = sync_models(*file, public_models(situation), gateway.chat_completions,
                                    gateway.client_key, situation.clock);
    return synced ? Result<void>() : synced.error();
}

Result<void> clear(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    if (!file) return {};
    const auto synced = sync_models(*file, {}, "", "", situation.clock);
    return synced ? Result<void>() : synced.error();
}

Result<Drift> drift(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    if (!file) return Drift({"无法解析 WorkBuddy 路径"});
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    return probe_drift(*file, public_models(situation), gateway.chat_completions,
                       gateway.client_key);
}

bool is_taken_over(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    const auto text = file ? core::read_file(*file) : core::Result<std::string>("");
    return text && !is_users_own(*text);
}

std::optional<fs::path> default_models_file(const User& user) {
    if (user.home.empty()) return std::nullopt;
    const std::string named = user.environment.get("WORKBUDDY_CONFIG_DIR").value_or("");
    const std::string_view directory = core::trim(named);
    return (directory.empty() ? user.home / ".workbuddy" : fs::path(directory)) / "models.json";
}

Result<std::size_t> sync_models(const fs::path& path, const std::vector<RavoModelSpec>& models,
                                const std::string& chat_completions, const std::string& client_key,
                                const core::Clock& clock) {
    const auto old = read_owned_text(path);
    if (!old) return old.error();
    // A release changes nothing in a list without our models, even if the list is not valid JSON.
    if (models.empty() && !core::contains(old->value_or(""), kOwner)) return std::size_t{0};
    auto document = open_list(path, old->value_or(""));
    if (!document) return document.error();
    const auto entries = entries_of(*document);
    if (!entries) return entries.error();

    const json::array owned_by_user = entries_that(**entries, false);
    json::array merged = owned_by_user;
    for (const auto& model : models) {
        if (has_id(owned_by_user, model.id)) continue;
        merged.push_back({{"apiKey", client_key},
                          {"id", model.id},
                          {"name", model.id},
                          {"ravoOwner", kOwner},
                          {"supportsImages", false},
                          {"supportsToolCall", !model.chat_only},
                          {"url", chat_completions},
                          {"vendor", "Custom"}});
    }
    const std::size_t count = merged.size() - owned_by_user.size();
    // The text keeps its layout when no entry changes.
    if (merged == **entries) return count;
    **entries = std::move(merged);
    if (models.empty()) {
        const FileText before = text_before_takeover(path, **old, *document);
        if (auto done = give_back_file(path, **old, before, is_takeover_of, clock); !done)
            return done.error();
        return count;
    }
    const fs::path directory = path.parent_path();
    if (auto made = core::make_directories(directory); !made)
        return core::wrap(fmt::format("无法创建 {}", directory.string()), made.error());
    const auto replaced = replace_and_keep(path, *old, text_of(*document), clock,
                                           {.cannot_write = "无法写临时文件 {}"});
    if (!replaced) return replaced.error();
    drop_old_copies(path);
    return count;
}

Result<Drift> probe_drift(const fs::path& path, const std::vector<RavoModelSpec>& models,
                          const std::string& chat_completions, const std::string& client_key) {
    const auto text = core::read_file(path);
    if (!text && text.error().is(std::errc::no_such_file_or_directory))
        return Drift({"models.json 不存在"});
    if (!text) return text.error();
    auto document = core::parse_json(*text);
    if (!document) return document.error();
    const auto entries = entries_of(*document);

    json::array ours;
    if (entries)
        std::copy_if((*entries)->begin(), (*entries)->end(), std::back_inserter(ours), is_ours);
    std::vector<std::string> findings;
    for (const auto& entry : ours) {
        const std::string_view id = text_in(entry, "id");
        if (std::none_of(models.begin(), models.end(),
                         [&](const auto& model) { return model.id == id; }))
            findings.push_back(fmt::format("多余模型 {}", id));
        if (text_in(entry, "apiKey") != client_key)
            findings.push_back(fmt::format("{} 的 API Key 已改动", id));
        if (text_in(entry, "url") != chat_completions)
            findings.push_back(fmt::format("{} 的 URL 已改动", id));
    }
    for (const auto& model : models)
        if (!has_id(ours, model.id)) findings.push_back(fmt::format("缺少模型 {}", model.id));
    return Drift(findings);
}

}  // namespace ravo::takeover::workbuddy
