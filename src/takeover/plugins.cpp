#include "takeover/plugins.hpp"

#include <algorithm>
#include <array>

#include "core/files.hpp"
#include "core/json.hpp"
#include "core/text.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;

// Folders in which Claude Code keeps caches, marketplaces and the data of plug-ins.
constexpr std::array<std::string_view, 5> kOwnFolders = {"cache", "data", "marketplaces", "repos",
                                                         "store"};

// Reads {"plugins": {"name@marketplace": [{"installPath": …}]}}. The list has an entry for each
// project that uses the plug-in. Older files have one entry instead of the list.
std::vector<Plugin> listed_plugins(const fs::path& file) {
    std::vector<Plugin> plugins;
    const auto text = core::read_file(file);
    if (!text) return plugins;
    const auto list = core::parse_json(*text);
    const auto* listed = list ? core::as_object(core::find(&*list, "plugins")) : nullptr;
    if (!listed) return plugins;
    for (const auto& [id, entries] : *listed) {
        const auto* several = core::as_array(&entries);
        const json::value* entry = several && !several->empty() ? &several->front() : &entries;
        const auto folder = core::as_text(core::find(entry, "installPath"));
        const auto parts = core::split(id, '@');
        if (folder && parts.size() == 2)
            plugins.push_back({std::string(parts[0]), *folder, std::string(parts[1])});
    }
    return plugins;
}

}  // namespace

core::Result<std::vector<Plugin>> plugins_in(const fs::path& folder) {
    std::vector<Plugin> plugins = listed_plugins(folder / "installed_plugins.json");
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code ignored;
        const std::string name = core::to_utf8(entry->path().filename().string());
        if (name.starts_with('.') || std::ranges::find(kOwnFolders, name) != kOwnFolders.end() ||
            !fs::is_directory(entry->path(), ignored))
            continue;
        plugins.push_back({name, entry->path(), ""});
    }
    if (error) return core::system_error(error.value());
    std::ranges::stable_sort(plugins, {}, &Plugin::name);
    return plugins;
}

}  // namespace ravo::takeover
