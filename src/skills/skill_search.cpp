#include "skills/skill_search.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "skills/folders.hpp"

namespace ravo::skills {
namespace {

namespace fs = std::filesystem;

class Search {
public:
    Search(const fs::path& clone, const SearchLimits& limits)
        : clone_(clone), border_(clone), limits_(limits) {}

    std::vector<FoundSkill> run() {
        visit(clone_, 0);
        return std::move(found_);
    }

private:
    // Links can double the number of folders at every level.
    static constexpr int kMostFolders = 10'000;

    void visit(const fs::path& folder, int depth) {
        const auto real = border_.resolve(folder);
        if (!real) {
            core::log::warning("link out of a skill repository passed over",
                               {{"path", folder.string()}});
            return;
        }
        if (std::ranges::find(above_, *real) != above_.end()) return;  // a circle
        if (++folders_ > kMostFolders) return;
        if ((depth > 0 || limits_.whole_clone) && is_skill(folder)) {
            found_.push_back({folder, depth > 0 ? path_in_clone(folder) : ""});
            return;
        }
        if (depth == limits_.deepest) return;
        above_.push_back(*real);
        for (const auto& below : folders_in(folder)) visit(below, depth + 1);
        above_.pop_back();
    }

    bool is_skill(const fs::path& folder) const {
        std::error_code error;
        const auto file = border_.resolve(folder / "SKILL.md");
        return file && fs::is_regular_file(*file, error);
    }

    std::string path_in_clone(const fs::path& folder) const {
        return core::replace_all(core::to_utf8(folder.lexically_relative(clone_).string()), "\\",
                                 "/");
    }

    // Lists all folders first, so that only one folder is open at a time.
    std::vector<fs::path> folders_in(const fs::path& folder) const {
        std::vector<fs::path> folders;
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error)) {
            std::error_code ignored;
            const std::string name = entry->path().filename();
            if (name != ".git" && (limits_.hidden || !name.starts_with('.')) &&
                fs::is_directory(entry->path(), ignored))
                folders.push_back(entry->path());
        }
        return folders;
    }

    const fs::path clone_;
    const CloneBorder border_;
    const SearchLimits& limits_;
    std::vector<fs::path> above_;
    int folders_ = 0;
    std::vector<FoundSkill> found_;
};

}  // namespace

std::vector<FoundSkill> find_skills(const fs::path& clone, const SearchLimits& limits) {
    std::error_code error;
    if (!fs::is_directory(clone, error)) return {};
    return Search(clone, limits).run();
}

}  // namespace ravo::skills
