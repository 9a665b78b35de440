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

// The list itself, or what an object holds as "models".
Result<json::array*> entries_of(json::value& document) {
    if (auto* array = document.if_array()) return array;
    json::value* models = core::find(&document, "models");
    if (!models) return Error{"WorkBuddy models.json 缺少 models 数组"};
    if (!models->is_array()) return Error{"WorkBuddy models 不是数组"};
    return &models->get_array();
}

// Copies that are no valid list stay: they may hold the only copy of what the user wrote.
void drop_old_copies(const fs::path& path) {
    auto copies = copies_of(path);
    std::erase_if(copies, [](const fs::path& copy) {
        const auto text = core::read_file(copy);
        return !text || !core::parse_foreign_json(*text);
    });
    std::error_code ignored;
    for (std::size_t i = 0; i + kKeptCopies < copies.size(); ++i) fs::remove(copies[i], ignored);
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

// What was there before the takeover, laid out as its owner had it, unless the list was edited
// since: the takeover of that copy makes exactly what is there now.
std::optional<std::string> text_before_takeover(const fs::path& path, const std::string& now,
                                                const json::array& ours) {
    return find_copy(path, [&](const std::string& copy) {
        auto document = core::parse_foreign_json(copy);
        if (!document) return false;
        const auto entries = entries_of(*document);
        if (!entries || !entries_that(**entries, true).empty()) return false;
        (*entries)->insert((*entries)->end(), ours.begin(), ours.end());
        return text_of(*document) == now;
    });
}

}  // namespace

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

std::optional<std::string> address(const Situation& situation) {
    const auto file = default_models_file(situation.user);
    const auto text = file ? core::read_file(*file) : core::Result<std::string>("");
    auto document = core::parse_foreign_json(text ? *text : "");
    if (!document) return std::nullopt;
    const auto entries = entries_of(*document);
    if (!entries) return std::nullopt;
    const auto ours = std::ranges::find_if(**entries, is_ours);
    if (ours == (*entries)->end()) return std::nullopt;
    return std::string(text_in(*ours, "url"));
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
    // A release has nothing to do in a list without our models, even in a broken one.
    if (models.empty() && !core::contains(old->value_or(""), kOwner)) return std::size_t{0};
    auto document = core::parse_foreign_json(old->value_or("[]"));
    if (!document && models.empty())  // the user is in the middle of an edit
        return core::wrap("WorkBuddy models.json 不是合法 JSON，未能移除网关模型",
                          document.error());
    const OldCopy copy = document ? OldCopy::Wanted : OldCopy::Required;
    if (!document) document = json::array();
    const auto entries = entries_of(*document);
    if (!entries) return entries.error();

    const json::array ours = entries_that(**entries, true);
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
    **entries = std::move(merged);
    std::string text = text_of(*document);
    if (models.empty()) text = text_before_takeover(path, **old, ours).value_or(text);

    const fs::path directory = path.parent_path();
    if (auto made = core::make_directories(directory); !made)
        return core::wrap(fmt::format("无法创建 {}", directory.string()), made.error());
    const auto replaced =
        replace_and_keep(path, *old, text, copy, clock, {.cannot_write = "无法写临时文件 {}"});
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
