// Shows whether the folder of a skill has changed.
#pragma once

#include <filesystem>
#include <string>

#include "core/record.hpp"

namespace ravo::skills {

struct Fingerprint {
    std::string skill_md;  // the digest of SKILL.md; empty without this file
    std::string all;       // of all files, except those that running programs leave

    bool operator==(const Fingerprint&) const = default;

    static constexpr std::string_view record_name = "Fingerprint";
    static constexpr auto fields = core::Fields{core::required("skill_md", &Fingerprint::skill_md),
                                                core::required("all", &Fingerprint::all)};
};

// Files that can't be read give a fingerprint that is different from all others.
Fingerprint fingerprint(const std::filesystem::path& folder);

}  // namespace ravo::skills
