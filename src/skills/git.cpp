#include "skills/git.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"

namespace ravo::skills {

bool git_available(const Store& store) {
    const auto finished = run_git(store, {"--version"}, kTestLimit);
    return finished && finished->succeeded();
}

core::Error no_git() {
    return core::Error{"未检测到 git，macOS 可在终端执行 xcode-select --install 安装"};
}

core::Result<platform::Finished> run_git(const Store& store, std::vector<std::string> arguments,
                                         std::chrono::milliseconds time_limit) {
    core::Environment environment = store.user.environment;
    for (const auto* name :
         {"GIT_DIR", "GIT_WORK_TREE", "GIT_INDEX_FILE", "GIT_COMMON_DIR", "GIT_OBJECT_DIRECTORY"})
        environment.remove(name);
    // Ends a download when the server has sent nothing for a minute.
    environment.set("GIT_HTTP_LOW_SPEED_LIMIT", "1");
    environment.set("GIT_HTTP_LOW_SPEED_TIME", "60");
    return platform::run_hidden(platform::hidden_git(std::move(arguments), std::move(environment)),
                                platform::Watch{.time_limit = time_limit, .stop = store.stop});
}

std::string complaint(const platform::Finished& finished) {
    for (const auto& text : {finished.error_output, finished.output}) {
        const std::string said = core::to_utf8(text);
        if (const auto trimmed = core::trim(said); !trimmed.empty()) return std::string(trimmed);
    }
    return finished.timed_out ? "超时" : "";
}

std::string because(const platform::Finished& finished) {
    const std::string said = complaint(finished);
    return said.empty() ? said : " — " + said;
}

core::Result<std::string> check_branch(std::string_view branch) {
    branch = core::trim(branch);
    if (branch.empty()) return core::Error{"branch 不能为空"};
    const bool is_name = branch.front() != '-' && std::ranges::none_of(branch, [](char c) {
                             return static_cast<unsigned char>(c) <= ' ' || c == '\x7f';
                         });
    if (!is_name) return core::Error{fmt::format("分支名无效：{}", branch)};
    return std::string(branch);
}

}  // namespace ravo::skills
