#include "skills/settings.hpp"

#include <fmt/format.h>

#include <iterator>
#include <sstream>
#include <vector>

#include "core/text.hpp"
#include "core/toml.hpp"
#include "platform/opener.hpp"
#include "skills/git.hpp"

namespace ravo::skills {

using core::Result;

Result<StoreSettings> load_settings(const Store& store) {
    const auto& file = store.paths.settings_file;
    const auto text = core::read_file(file);
    if (text) {
        const auto settings = core::read_toml<StoreSettings>(*text);
        return settings ? *settings : StoreSettings();
    }
    if (!text.error().is(std::errc::no_such_file_or_directory))
        return core::wrap(fmt::format("无法读取 {}", file.string()), text.error());
    const StoreSettings first;
    if (auto saved = save_settings(store, first); !saved) return saved.error();
    return first;
}

Result<void> save_settings(const Store& store, const StoreSettings& settings) {
    if (auto made = store.paths.ensure_dirs(); !made) return made;
    const auto& file = store.paths.settings_file;
    const std::string text = core::write_toml(settings);
    const auto old = core::read_file(file);
    const auto written = old && !core::read_toml<StoreSettings>(*old)
                             ? core::replace_invalid_file(file, text)
                             : core::replace_file(file, text);
    if (!written) return core::wrap(fmt::format("无法写入 {}", file.string()), written.error());
    return {};
}

Result<void> open_with_editor(const Store& store, std::string_view editor_command,
                              const std::filesystem::path& path) {
    std::istringstream text{std::string(editor_command)};
    std::vector<std::string> words{std::istream_iterator<std::string>(text), {}};
    if (words.empty()) return platform::open_path(path, store.user.environment);
    const std::string program = words.front();
    words.erase(words.begin());
    words.push_back(path);
    const auto started =
        platform::start_detached({program, std::move(words), store.user.environment});
    if (!started) return core::wrap("无法启动编辑器", started.error());
    return {};
}

std::string apply_github_proxy(std::string_view prefix, std::string_view address) {
    address = core::trim(address);
    prefix = core::trim_end(core::trim(prefix), '/');
    if (prefix.empty() || address.starts_with(prefix)) return std::string(address);
    while (address.starts_with('/')) address.remove_prefix(1);
    return fmt::format("{}/{}", prefix, address);
}

Result<std::string> test_github_proxy(const Store& store, std::string_view prefix) {
    if (!git_available(store)) return no_git();
    const std::string address =
        apply_github_proxy(prefix, "https://github.com/octocat/Hello-World");
    const std::string failure = "无法访问测试仓库" + address;
    if (!address.starts_with("https://") && !address.starts_with("http://"))
        return core::Error{failure};
    const auto finished = run_git(store, {"ls-remote", "--heads", "--", address}, kTestLimit);
    if (!finished) return core::wrap("无法执行 git ls-remote", finished.error());
    if (finished->succeeded()) return fmt::format("连接成功（{}）", address);
    return core::Error{failure + because(*finished)};
}

}  // namespace ravo::skills
