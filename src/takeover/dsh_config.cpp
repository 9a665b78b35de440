#include "takeover/dsh_config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/file_copies.hpp"
#include "takeover/yaml.hpp"

namespace ravo::takeover::dsh {
namespace {

namespace fs = std::filesystem;
using core::Result;

json::value* find_plugin(json::value& patch) {
    auto* entries = patch.if_array();
    if (!entries) return nullptr;
    const auto found = std::find_if(entries->begin(), entries->end(), [](const auto& entry) {
        return yaml_text(core::find(&entry, "id")) == "llm-pi-ai";
    });
    return found == entries->end() ? nullptr : &*found;
}

json::value provider_value(const std::vector<RavoModelSpec>& models, const std::string& openai_base,
                           const std::string& client_key) {
    json::array list;
    for (const auto& model : models)
        list.push_back({{"contextWindow", 262144},
                        {"id", model.id},
                        {"input", json::array{"text"}},
                        {"maxTokens", 32768},
                        {"name", model.chat_only ? model.id + "（仅对话）" : model.id}});
    return {{"api", "openai-completions"},
            {"baseURL", core::trim_end(openai_base, '/')},
            {"displayName", "RAVO"},
            {"headers", {{"Authorization", "Bearer " + client_key}}},
            {"models", std::move(list)}};
}

// Returns the mapping under a key, and creates it when the key has no value. Returns null when the
// key has a value of another type.
json::object* mapping_under(json::object* parent, std::string_view key) {
    if (!parent) return nullptr;
    json::value& there = (*parent)[key];
    if (there.is_null()) there = json::object();
    return there.if_object();
}

void set_provider(json::value& patch, const json::value& provider) {
    json::value* plugin = find_plugin(patch);
    if (!plugin) {
        patch.get_array().push_back({{"config", {{"providers", {{"ravo", provider}}}}},
                                     {"id", "llm-pi-ai"},
                                     {"name", "@deepseek-ai/dsh-llm-pi-ai"}});
        return;
    }
    auto* config = mapping_under(&plugin->get_object(), "config");
    if (auto* providers = mapping_under(config, "providers")) (*providers)["ravo"] = provider;
}

void remove_provider(json::value& patch) {
    json::value* plugin = find_plugin(patch);
    json::value* config = core::find(plugin, "config");
    json::value* providers = core::find(config, "providers");
    if (!core::find(providers, "ravo")) return;
    core::erase_member(providers->get_object(), "ravo");
    if (!providers->get_object().empty()) return;
    core::erase_member(config->get_object(), "providers");
    if (config->get_object().empty()) core::erase_member(plugin->get_object(), "config");
}

const json::value* our_provider(json::value& patch) {
    return core::find(find_plugin(patch), "config", "providers", "ravo");
}

// Fails when this program can't read the whole text. Writing the file would then lose content that
// DSH may be able to read.
Result<json::value> open_patch(const fs::path& path, const std::string& text) {
    auto patch = parse_foreign_yaml(text);
    if (!patch && patch.error().is(std::errc::not_supported))
        return core::wrap("补丁文件含有无法保留的 YAML 内容，已中止写入", patch.error());
    if (patch && patch->is_null()) return json::value(json::array());
    if (patch && patch->is_array()) return patch;
    const std::string message =
        fmt::format("{} 不是合法的 YAML 列表，已中止写入以免覆盖原文件", path.string());
    return patch ? core::Error{message} : core::wrap(message, patch.error());
}

// Returns the text with this value for the provider "ravo".
Result<std::string> with_provider(const fs::path& path, const std::string& text,
                                  const json::value& provider) {
    auto patch = open_patch(path, text);
    if (!patch) return patch.error();
    const auto before = write_foreign_yaml(*patch);
    set_provider(*patch, provider);
    if (!our_provider(*patch))
        return core::Error{fmt::format("{} 中 llm-pi-ai 的 config 不是映射，无法写入 ravo provider",
                                       path.string())};
    auto after = write_foreign_yaml(*patch);
    // The text keeps its layout when no value changes.
    return before && after && *before == *after ? text : after;
}

// Whether the first text is the user's own, and a takeover made the second text from it.
bool is_takeover_of(const std::string& before, const std::string& after) {
    auto patch = parse_foreign_yaml(after);
    const json::value* ours = patch ? our_provider(*patch) : nullptr;
    if (!ours || core::contains(before, "ravo")) return false;
    const auto again = with_provider({}, before, *ours);
    return again && *again == after;
}

bool is_users_own(const std::string& copy) {
    auto patch = parse_foreign_yaml(copy);
    return !patch || !our_provider(*patch);
}

// Returns the text without the provider "ravo". The user's comments come back, unless the file was
// edited after the takeover. Returns nothing when there was no file before the takeover.
Result<FileText> text_before_takeover(const fs::path& path, const std::string& now,
                                      json::value patch) {
    const auto before =
        find_copy(path, [&](const std::string& copy) { return is_takeover_of(copy, now); });
    if (before) return before;
    const bool was_there = find_copy(path, is_users_own).has_value();
    if (!was_there && is_takeover_of("", now)) return FileText();
    remove_provider(patch);
    auto text = write_foreign_yaml(patch);
    return text ? Result<FileText>(std::move(*text)) : text.error();
}

// Writes the provider into a file, or removes it when `provider` is empty. Returns whether the file
// had to be written.
Result<bool> render_file(const fs::path& path, const std::optional<json::value>& provider,
                         const core::Clock& clock) {
    const auto old = read_owned_text(path);
    if (!old) return old.error();
    if (provider) {
        const auto next = with_provider(path, old->value_or(""), *provider);
        if (!next) return next.error();
        if (*next == old->value_or("")) return false;
        const auto done = replace_and_keep(path, *old, *next, clock);
        return done ? Result<bool>(true) : done.error();
    }
    // A file without "ravo" needs no change. It may be invalid now, because the user may be editing
    // it.
    if (!core::contains(old->value_or(""), "ravo")) return false;
    auto patch = open_patch(path, **old);
    if (!patch) return patch.error();
    if (!our_provider(*patch)) return false;
    const auto before = text_before_takeover(path, **old, std::move(*patch));
    if (!before) return before.error();
    const auto done = give_back_file(path, **old, *before, is_takeover_of, clock);
    return done ? Result<bool>(true) : done.error();
}

// Returns the path of each profile's `cordis.patch.yml`, sorted. The files may not exist yet.
std::vector<fs::path> list_patch_files(const fs::path& home) {
    std::vector<fs::path> files;
    std::error_code error, ignored;
    for (fs::directory_iterator entry(home / "profiles", error), end; !error && entry != end;
         entry.increment(error)) {
        const fs::path& profile = entry->path();
        if (!profile.filename().string().starts_with('.') &&
            fs::is_regular_file(profile / "package.json", ignored))
            files.push_back(profile / "cordis.patch.yml");
    }
    std::sort(files.begin(), files.end());
    return files;
}

// Changes the files of all profiles. After a failure, the function goes on and returns the first
// failure.
Result<std::size_t> render_all(const fs::path& home, const std::optional<json::value>& provider,
                               const core::Clock& clock) {
    Result<std::size_t> outcome = std::size_t{0};
    for (const auto& path : list_patch_files(home)) {
        const auto written = render_file(path, provider, clock);
        if (!outcome) continue;
        if (written)
            *outcome += *written;
        else
            outcome = written.error();
    }
    return outcome;
}

}  // namespace

Result<void> check(const Situation& situation) {
    for (const auto& path : list_patch_files(locate_dsh_home(situation.user))) {
        const auto text = read_owned_text(path);
        if (!text) return text.error();
        const auto possible = with_provider(path, text->value_or(""), json::object());
        if (!possible) return possible.error();
    }
    return {};
}

Result<void> apply(const Situation& situation) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    const auto synced = sync_all(locate_dsh_home(situation.user), public_models(situation),
                                 gateway.openai_base, gateway.client_key, situation.clock);
    return synced ? Result<void>() : synced.error();
}

Result<void> clear(const Situation& situation) {
    const auto cleared = clear_all(locate_dsh_home(situation.user), situation.clock);
    return cleared ? Result<void>() : cleared.error();
}

bool is_taken_over(const Situation& situation) {
    return std::ranges::any_of(
        list_patch_files(locate_dsh_home(situation.user)), [](const fs::path& path) {
            const auto text = core::read_file(path);
            auto patch = parse_foreign_yaml(text ? *text : "");
            return patch && yaml_text(core::find(our_provider(*patch), "displayName")) == "RAVO";
        });
}

Result<Drift> drift(const Situation& situation) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    return probe_drift(locate_dsh_home(situation.user), public_models(situation),
                       gateway.openai_base, gateway.client_key);
}

fs::path locate_dsh_home(const User& user) {
    const std::string named = user.environment.get("DSH_HOME").value_or("");
    const std::string_view home = core::trim(named);
    return home.empty() ? user.home / ".dsh" : fs::path(home);
}

Result<std::size_t> sync_all(const fs::path& home, const std::vector<RavoModelSpec>& models,
                             const std::string& openai_base, const std::string& client_key,
                             const core::Clock& clock) {
    return render_all(home, provider_value(models, openai_base, client_key), clock);
}

Result<std::size_t> clear_all(const fs::path& home, const core::Clock& clock) {
    return render_all(home, std::nullopt, clock);
}

Drift probe_drift(const fs::path& home, const std::vector<RavoModelSpec>& models,
                  const std::string& openai_base, const std::string& client_key) {
    const auto files = list_patch_files(home);
    if (files.empty()) return Drift({"未发现 DSH profile（~/.dsh/profiles）"});
    std::vector<std::string> findings;
    for (const auto& path : files) {
        const auto text = core::read_file(path);
        auto patch = parse_foreign_yaml(text ? *text : "");
        if (patch && !patch->is_array()) {
            findings.push_back(fmt::format("{} 不是数组", path.string()));
            continue;
        }
        const json::value* provider = patch ? our_provider(*patch) : nullptr;
        if (!provider) {
            findings.push_back(fmt::format("{} 缺少 ravo provider", path.string()));
            continue;
        }
        const auto base_url = yaml_text(core::find(provider, "baseURL")).value_or("");
        if (core::trim_end(base_url, '/') != core::trim_end(openai_base, '/'))
            findings.push_back("baseURL 已改动");
        if (yaml_text(core::find(provider, "headers", "Authorization")) != "Bearer " + client_key)
            findings.push_back("API Key 已改动");
        const auto* listed = core::as_array(core::find(provider, "models"));
        for (const auto& model : models) {
            const auto is_it = [&](const json::value& entry) {
                return yaml_text(core::find(&entry, "id")) == model.id;
            };
            if (!listed || std::none_of(listed->begin(), listed->end(), is_it))
                findings.push_back(fmt::format("缺少模型 {}", model.id));
        }
    }
    return Drift(findings);
}

}  // namespace ravo::takeover::dsh
