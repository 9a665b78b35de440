// Tells whether a skill's folder is still what it was.
#pragma once

#include <filesystem>
#include <string>

#include "core/record.hpp"

namespace ravo::skills {

struct Fingerprint {
    std::string skill_md;  // of the one file that makes a folder a skill; empty without it
    std::string all;       // of every file, but for what programs leave behind where they run

    bool operator==(const Fingerprint&) const = default;

    static constexpr std::string_view record_name = "Fingerprint";
    static constexpr auto fields = core::Fields{core::required("skill_md", &Fingerprint::skill_md),
                                                core::required("all", &Fingerprint::all)};
};

// What can't be read makes a fingerprint that equals no other.
Fingerprint fingerprint(const std::filesystem::path& folder);

}  // namespace ravo::skills
