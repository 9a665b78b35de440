#include "takeover/ravo_skill.hpp"

#include <fmt/format.h>

#include "core/files.hpp"
#include "core/text.hpp"
#include "takeover/agent_adapters.hpp"
#include "takeover/skill_dirs.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;
using core::Result;

constexpr std::string_view kSkill = R"skill(---
name: ravo-cli
description: 接入 RAVO 本地 AI 网关的技能。能搜索、安装、管理 RAVO 技能仓中的技能。当用户希望发现/安装/管理技能，或希望使用 RAVO CLI 工具时使用。
---

# RAVO CLI 技能

你可以调用 `ravo-cli` 命令来使用 RAVO 的全部能力。RAVO 是一款本地 AI 网关工具，把 LLM API Key、Agent 接管、Skills 挂载收拢到一个本机小工具里。

## 何时使用本技能

- 用户希望**搜索**可用的技能
- 用户希望**安装**某个技能
- 用户希望**列出**已安装的技能
- 用户希望**获取**基于当前项目上下文的技能建议
- 用户希望**卸载**某个技能
- 任何涉及 RAVO 技能管理的场景

## 命令清单

> 提示：先 `ravo-cli status` 检查网关是否可用；如果显示"网关未运行"，告诉用户需要先在 RAVO 应用中启动网关。

### 搜索技能

```bash
ravo-cli skill search <关键词>
```

返回匹配的技能列表（含 ID、名称、描述、来源仓库）。

### 列出已安装的技能

```bash
ravo-cli skill list
```

显示本地已安装的技能、挂载状态。

### 查看技能详情

```bash
ravo-cli skill info <技能ID>
```

显示技能的完整元信息：名称、描述、依赖、SKILL.md 内容预览。

### 安装技能

```bash
ravo-cli skill install <技能ID>
```

下载技能到本地暂存区。

### 挂载技能

```bash
ravo-cli skill mount <技能ID> --target claude
ravo-cli skill mount <技能ID> --target codex
ravo-cli skill mount <技能ID> --target both  # 默认
```

把技能挂载到 Claude Code / Codex 等 Agent。

### 卸载技能

```bash
ravo-cli skill uninstall <技能ID>
```

### 获取技能建议

```bash
ravo-cli skill suggest
```

根据当前项目目录分析（语言、框架、常见任务），推荐适合的技能。

## 工作流程建议

当用户进入新项目时：

1. 先执行 `ravo-cli skill suggest`，看是否有匹配的技能可以提升工作效率
2. 询问用户是否要安装推荐的技能
3. 安装后执行 `ravo-cli skill list` 确认挂载状态（输出中带挂载标记）

当用户提出具体需求时：

1. 执行 `ravo-cli skill search <关键词>` 查找相关技能
2. 展示找到的技能给用户
3. 用户确认后执行安装 + 挂载

## 注意事项

- `ravo-cli` 在 PATH 中必须可用（`which ravo-cli` 验证）。如果不可用，告诉用户重新启动一个新终端让环境变量生效，或者在 RAVO 客户端界面重新点一次"接管"
- 所有命令在 Windows 上都已支持，命令格式跨平台一致
- 网关未运行时，部分命令会返回错误；可让用户先用 `ravo-cli status` 检查
)skill";

// The name of a file in the skill's folder. It holds the number of parent folders that were created
// for the skill.
constexpr std::string_view kMadeFolders = ".made-folders";

}  // namespace

bool is_ravo_skill(const fs::path& skill) {
    const auto text = core::read_file(skill / "SKILL.md");
    return text && *text == kSkill;
}

std::vector<fs::path> inject_targets_for_profile(const TakeoverProfile& profile, const User& user) {
    std::vector<fs::path> targets = declared_skill_dirs(profile, user);
    if (targets.empty())
        if (auto folder = canonical_skill_dir(profile.id, user.home))
            targets.push_back(std::move(*folder));
    return targets;
}

Result<std::vector<fs::path>> inject_ravo_skill(const std::vector<fs::path>& targets) {
    std::vector<fs::path> written;
    for (const auto& target : targets) {
        const fs::path skill = target / "ravo", file = skill / "SKILL.md";
        std::error_code error;
        if (core::is_entry(skill) &&
            !(fs::is_directory(skill, error) && fs::is_empty(skill, error)))
            continue;
        int made = 0;
        for (fs::path folder = target; !core::is_entry(folder); folder = folder.parent_path())
            ++made;
        if (auto done = core::make_directories(skill); !done)
            return core::wrap(fmt::format("创建 skill 目录失败：{}", skill.string()), done.error());
        if (auto done = core::replace_file(file, kSkill); !done)
            return core::wrap(fmt::format("写入 SKILL.md 失败：{}", file.string()), done.error());
        if (made > 0) (void)core::replace_file(skill / kMadeFolders, std::to_string(made));
        written.push_back(skill);
    }
    return written;
}

Result<std::vector<fs::path>> remove_ravo_skill(const std::vector<fs::path>& targets) {
    std::vector<fs::path> removed;
    for (const auto& target : targets) {
        const fs::path skill = target / "ravo";
        if (!is_ravo_skill(skill)) continue;
        const auto made = core::read_file(skill / kMadeFolders);
        std::error_code error, ignored;
        fs::remove(skill / kMadeFolders, ignored);
        fs::remove(skill / "SKILL.md", error);
        if (error)
            return core::wrap(fmt::format("移除 RAVO skill 失败：{}", skill.string()),
                              core::system_error(error.value()));
        // Removes the skill's folder and the parent folders that were created for it. Folders that
        // are not empty stay.
        fs::path folder = skill;
        for (std::size_t left = made ? std::strtoul(made->c_str(), nullptr, 10) + 1 : 1;
             left > 0 && fs::remove(folder, ignored); --left)
            folder = folder.parent_path();
        removed.push_back(skill);
    }
    return removed;
}

}  // namespace ravo::takeover
