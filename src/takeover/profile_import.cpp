#include "takeover/profile_import.hpp"

#include <fmt/format.h>

#include "core/files.hpp"
#include "core/text.hpp"

namespace ravo::takeover {

core::Result<TakeoverProfile> parse_config_file_heuristic(const std::filesystem::path& file) {
    const auto content = core::read_file(file);
    if (!content) return content.error();
    if (!core::is_utf8(*content)) return core::Error{"文件不是有效的 UTF-8 文本"};
    const std::string text = core::ascii_lower(*content);
    const bool anthropic = core::contains(text, "anthropic");
    const bool openai = core::contains_any(text, {"openai", "api_key"});
    std::string name = file.stem().string();
    if (!core::is_utf8(name)) name = "custom";

    TakeoverProfile profile;
    profile.id = "custom-" + name;
    profile.name = "自定义 · " + name;
    profile.vendor = "Custom";
    profile.description = fmt::format("自 {} 启发式解析", core::to_utf8(file.string()));
    profile.protocol = anthropic ? "anthropic" : "openai";
    if (anthropic)
        profile.env_vars = {{"ANTHROPIC_BASE_URL", "{anthropic_base}"},
                            {"ANTHROPIC_AUTH_TOKEN", "{client_key}"}};
    if (openai || !anthropic) {
        profile.env_vars["OPENAI_API_KEY"] = "{client_key}";
        profile.env_vars["OPENAI_BASE_URL"] = "{openai_base}";
    }
    return profile;
}

}  // namespace ravo::takeover
