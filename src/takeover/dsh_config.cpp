#include "takeover/dsh_config.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "takeover/yaml.hpp"

namespace ravo::takeover::dsh {
namespace {

namespace fs = std::filesystem;
using core::Result;

constexpr std::string_view kPatch = "cordis.patch.yml";

// What a takeover adds to a list without an entry for the plug-in, besides the provider.
const json::object kNewEntry{{"id", "llm-pi-ai"}, {"name", "@deepseek-ai/dsh-llm-pi-ai"}};

json::value* find_plugin(json::value& patch) {
    auto* entries = patch.if_array();
    if (!entries) return nullptr;
    const auto found = std::find_if(entries->begin(), entries->end(), [](const auto& entry) {
        return yaml_text(core::find(&entry, "id")) == "llm-pi-ai";
    });
    return found == entries->end() ? nullptr : &*found;
}

json::value provider_value(const Situation& situation) {
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    json::array list;
    for (const auto& model : public_models(situation))
        list.push_back({{"contextWindow", 262144},
                        {"id", model.id},
                        {"input", json::array{"text"}},
                        {"maxTokens", 32768},
                        {"name", model.chat_only ? model.id + "（仅对话）" : model.id}});
    return {{"api", "openai-completions"},
            {"baseURL", gateway.openai_base},
            {"displayName", "RAVO"},
            {"headers", {{"Authorization", "Bearer " + gateway.client_key}}},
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
        json::object entry = kNewEntry;
        entry["config"] = {{"providers", {{"ravo", provider}}}};
        patch.get_array().push_back(std::move(entry));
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

// Returns the text with this provider.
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

// Returns the text without the provider. Returns nothing when a takeover has made the file and
// nothing else is in it.
Result<FileText> without_provider(const fs::path& path, const std::string& text,
                                  bool made_by_takeover) {
    // A file without "ravo" needs no change. It may be invalid now, because the user may be editing
    // it.
    if (!core::contains(text, "ravo")) return FileText(text);
    auto patch = open_patch(path, text);
    if (!patch) return patch.error();
    if (!our_provider(*patch)) return FileText(text);
    remove_provider(*patch);
    if (made_by_takeover && *patch == json::array{kNewEntry}) return FileText();
    auto written = write_foreign_yaml(*patch);
    return written ? Result<FileText>(std::move(*written)) : written.error();
}

bool has_provider(const std::string& text, const Situation&) {
    auto patch = parse_foreign_yaml(text);
    return patch && yaml_text(core::find(our_provider(*patch), "displayName")) == "RAVO";
}

// Returns the folders of all profiles, sorted.
std::vector<fs::path> list_profiles(const User& user) {
    std::vector<fs::path> profiles;
    std::error_code error, ignored;
    for (fs::directory_iterator entry(locate_dsh_home(user) / "profiles", error), end;
         !error && entry != end; entry.increment(error))
        if (!entry->path().filename().string().starts_with('.') &&
            fs::is_regular_file(entry->path() / "package.json", ignored))
            profiles.push_back(entry->path());
    std::ranges::sort(profiles);
    return profiles;
}

}  // namespace

Result<std::vector<BorrowedFiles>> files(const User& user) {
    std::vector<BorrowedFiles> all;
    for (const auto& profile : list_profiles(user)) {
        const fs::path path = profile / kPatch;
        const auto take_over = [path](const FileText& now, const Situation& situation) {
            return with_provider(path, now.value_or(""), provider_value(situation));
        };
        const auto give_back = [path](const std::string& now, const Replaced* replaced,
                                      const Situation&) {
            return without_provider(path, now, !replaced || !replaced->before);
        };
        all.push_back({"DSH",
                       profile,
                       {{kPatch, core::Access::OwnerOnly, take_over, give_back, has_provider}}});
    }
    return all;
}

Result<Drift> drift(const Situation& situation) {
    const auto profiles = list_profiles(situation.user);
    if (profiles.empty()) return Drift({"未发现 DSH profile（~/.dsh/profiles）"});
    const GatewayEndpoint gateway = gateway_endpoint_and_key(situation.config);
    std::vector<std::string> findings;
    for (const auto& profile : profiles) {
        const fs::path path = profile / kPatch;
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
        if (core::trim_end(base_url, '/') != gateway.openai_base)
            findings.push_back("baseURL 已改动");
        if (yaml_text(core::find(provider, "headers", "Authorization")) !=
            "Bearer " + gateway.client_key)
            findings.push_back("API Key 已改动");
        const auto* listed = core::as_array(core::find(provider, "models"));
        for (const auto& model : public_models(situation)) {
            const auto is_it = [&](const json::value& entry) {
                return yaml_text(core::find(&entry, "id")) == model.id;
            };
            if (!listed || std::none_of(listed->begin(), listed->end(), is_it))
                findings.push_back(fmt::format("缺少模型 {}", model.id));
        }
    }
    return Drift(findings);
}

fs::path locate_dsh_home(const User& user) {
    const std::string named = user.environment.get("DSH_HOME").value_or("");
    const std::string_view home = core::trim(named);
    return home.empty() ? user.home / ".dsh" : fs::path(home);
}

}  // namespace ravo::takeover::dsh
