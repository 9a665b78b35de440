// Installs all skills of any git repository. It doesn't have to be on the user's list. When one
// skill fails, none is installed.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/record.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct GitSkillInstallResult {
    std::string source;  // "owner/repo"
    std::string branch;
    std::vector<std::string> installed;  // the names of the skills
    std::vector<std::string> skill_ids;
    std::string note;  // a text for the user

    static constexpr std::string_view record_name = "GitSkillInstallResult";
    static constexpr auto fields = core::Fields{
        core::required("source", &GitSkillInstallResult::source),
        core::required("branch", &GitSkillInstallResult::branch),
        core::required("installed", &GitSkillInstallResult::installed),
        core::required("skill_ids", &GitSkillInstallResult::skill_ids),
        core::required("note", &GitSkillInstallResult::note),
    };
};

// Without a branch, it tries "main" and then "master".
core::Result<GitSkillInstallResult> install_from_git_url(const Store& store, std::string_view url,
                                                         const std::optional<std::string>& branch);

}  // namespace ravo::skills
