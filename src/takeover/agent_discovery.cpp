#include "takeover/agent_discovery.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/text.hpp"
#include "platform/processes.hpp"
#include "takeover/agent_adapters.hpp"

namespace ravo::takeover {
namespace {

namespace fs = std::filesystem;

// Returns the name in lower case and without its extension: "codex" for "codex.js".
std::string command_name(const fs::path& path) {
    const std::string name = path.stem().string();
    return core::is_utf8(name) ? core::ascii_lower(name) : "";
}

std::string display(const fs::path& path) {
    return core::to_utf8(path.string());
}

// Returns the programs on PATH that have this text in their names, in the order of PATH.
std::vector<fs::path> programs_on_path(const User& user, std::string_view text = {}) {
    std::vector<fs::path> programs;
    const std::string path = user.environment.get("PATH").value_or("");
    for (const auto folder : core::split(path, ':')) {
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error)) {
            if (!core::contains(command_name(entry->path()), text)) continue;
            std::error_code ignored;
            const auto status = fs::status(entry->path(), ignored);
            constexpr auto kExecutable =
                fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
            if (fs::is_regular_file(status) &&
                (status.permissions() & kExecutable) != fs::perms::none)
                programs.push_back(entry->path());
        }
    }
    return programs;
}

std::map<std::string, std::string> variables_of(const AgentAdapter& agent) {
    AgentAdapter::Variables variables = agent.env_vars;
    if (variables.empty() && agent.protocol == "anthropic")
        variables = by_id("claude-code")->env_vars;
    if (variables.empty())
        variables = {{"OPENAI_API_KEY", "{client_key}"}, {"OPENAI_BASE_URL", "{openai_base}"}};
    return {variables.begin(), variables.end()};
}

// Whether several agents read this folder. Such a folder doesn't show which agent is installed.
bool is_shared(std::string_view skill_dir) {
    return std::ranges::count_if(agent_adapters(), [&](const AgentAdapter& agent) {
               return std::ranges::find(agent.skill_dirs, skill_dir) != agent.skill_dirs.end();
           }) > 1;
}

class Search {
public:
    Search(const fs::path& config_dir, const User& user) : user_(user) {
        for (const auto& profile : all_profiles(config_dir)) profiles_.push_back(profile.id);
    }

    // Describes a known agent that was not found by its keywords.
    DiscoveredAgent listed(const AgentAdapter& agent, const std::vector<fs::path>& programs) const {
        DiscoveredAgent found = describe(agent, programs);
        for (const auto folder : agent.skill_dirs)
            if (const auto path = expand_home(folder, user_.home))
                found.skill_dirs.push_back(display(*path));
        const bool detected = !found.hit_reasons.empty();
        found.confidence = detected ? "high" : "low";
        found.hit_reasons.push_back(detected ? "已知客户端目录"
                                             : "已知客户端目录（本机未检出，可主动接管）");
        if (!detected) found.warning = "本机未检出该客户端，接管前请核对技能目录";
        return found;
    }

    // Describes a known agent that was found by its keywords.
    DiscoveredAgent meant(const AgentAdapter& agent, const std::vector<fs::path>& programs) const {
        DiscoveredAgent found = describe(agent, programs);
        bool has_folder = found.settings_path.has_value();
        for (const auto folder : agent.skill_dirs) {
            const auto path = existing(folder);
            found.skill_dirs.push_back(path ? display(*path) : std::string(folder));
            has_folder = has_folder || path;
        }
        for (const auto marker : agent.env_markers)
            if (has_variable(marker))
                found.hit_reasons.push_back(
                    fmt::format("环境变量: {}", core::trim_end(marker, '_')));
        found.requires_path = agent.editor && !has_folder;
        found.confidence = found.requires_path ? "low" : "high";
        if (found.requires_path) found.warning = "未识别为 Agent，请补充目录";
        if (found.hit_reasons.empty())
            found.hit_reasons.push_back("关键词匹配（本机未检测到 CLI/目录）");
        return found;
    }

    DiscoveredAgent unknown(const fs::path& program) const {
        DiscoveredAgent found;
        found.name = command_name(program);
        found.id = "discovered-" + core::replace_all(found.name, " ", "-");
        found.vendor = "Detected";
        found.protocol = "openai";
        found.confidence = "low";
        found.already_added = core::lists_ignoring_case(profiles_, found.id);
        found.cli_path = display(program);
        found.launch_command = program.filename().string();
        found.hit_reasons = {fmt::format("PATH: {}", display(program))};
        found.env_vars = variables_of({});
        found.warning = "未识别到 Agent 特征，请补充目录";
        found.requires_path = true;
        found.config_note = "未识别客户端：能力未声明，请补充目录后核对";
        return found;
    }

private:
    // Describes an agent without its skill folders, confidence and warning. `hit_reasons` gets only
    // what was found on this machine.
    DiscoveredAgent describe(const AgentAdapter& agent,
                             const std::vector<fs::path>& programs) const {
        DiscoveredAgent found;
        found.id = agent.id;
        found.name = agent.name;
        found.vendor = agent.vendor;
        found.protocol = agent.protocol;
        found.already_added = core::lists_ignoring_case(profiles_, agent.id);
        if (!agent.binaries.empty()) found.launch_command = agent.binaries.front();
        found.env_vars = variables_of(agent);
        found.clear_vars.assign(agent.clear_vars.begin(), agent.clear_vars.end());
        found.writable_fields.assign(agent.writable_fields.begin(), agent.writable_fields.end());
        found.config_note = agent.note;
        for (const auto name : agent.binaries) {
            const auto program = find_program(name, programs);
            if (!program) continue;
            found.cli_path = display(*program);
            found.hit_reasons.push_back(fmt::format("CLI: {}", *found.cli_path));
            break;
        }
        for (const auto folder : agent.settings_dirs) {
            const auto path = existing(folder);
            if (!path) continue;
            found.settings_path = display(*path);
            found.hit_reasons.push_back(fmt::format("配置目录: {}", *found.settings_path));
            break;
        }
        for (const auto folder : agent.skill_dirs)
            if (const auto path = existing(folder); path && !is_shared(folder))
                found.hit_reasons.push_back(fmt::format("技能目录: {}", display(*path)));
        return found;
    }

    std::optional<fs::path> find_program(std::string_view name,
                                         const std::vector<fs::path>& programs) const {
        const auto found = std::ranges::find(programs, core::ascii_lower(name), command_name);
        if (found != programs.end()) return *found;
        return platform::find_command_on_path(name, user_.environment);
    }

    std::optional<fs::path> existing(std::string_view folder) const {
        std::error_code error;
        auto path = expand_home(folder, user_.home);
        return path && fs::is_directory(*path, error) ? path : std::nullopt;
    }

    bool has_variable(std::string_view marker) const {
        const bool any = marker.ends_with('_');
        return std::ranges::any_of(user_.environment.lines(), [&](std::string_view line) {
            const std::string_view name = line.substr(0, line.find('='));
            return core::equal_ignoring_case(any ? name.substr(0, marker.size()) : name, marker);
        });
    }

    const User& user_;
    std::vector<std::string> profiles_;
};

bool means(std::string_view query, const AgentAdapter& agent) {
    const auto is_word = [&](std::string_view word) {
        return word.starts_with(query) || (word.size() >= 3 && query.starts_with(word));
    };
    const std::string name = core::ascii_lower(agent.name);
    return std::ranges::any_of(agent.keywords, is_word) ||
           std::ranges::any_of(agent.binaries, is_word) || agent.id == query ||
           agent.id.starts_with(std::string(query) + "-") || name == query ||
           core::ascii_lower(agent.vendor) == query ||
           (query.size() >= 5 && core::contains(name, query));
}

bool mentions(const AgentAdapter& agent, std::string_view query) {
    const auto has_it = [&](std::string_view text) {
        return core::contains(core::ascii_lower(text), query);
    };
    return has_it(agent.name) || has_it(agent.vendor) || has_it(agent.id) ||
           std::ranges::any_of(agent.binaries, has_it);
}

std::vector<DiscoveredAgent> in_order(std::vector<DiscoveredAgent> agents) {
    std::ranges::stable_sort(agents, {}, [](const DiscoveredAgent& agent) {
        return std::pair(agent.confidence != "high", core::lower(agent.name));
    });
    return agents;
}

}  // namespace

std::vector<DiscoveredAgent> known_agents(const fs::path& config_dir, const User& user) {
    const Search search(config_dir, user);
    const auto programs = programs_on_path(user);
    std::vector<DiscoveredAgent> agents;
    for (const auto& agent : agent_adapters()) agents.push_back(search.listed(agent, programs));
    return in_order(std::move(agents));
}

std::vector<DiscoveredAgent> discover_agents(const fs::path& config_dir, std::string_view text,
                                             const User& user) {
    const std::string query = core::ascii_lower(core::trim(text));
    if (query.size() < 2) return known_agents(config_dir, user);
    const Search search(config_dir, user);
    const auto programs = programs_on_path(user, query);
    std::vector<DiscoveredAgent> agents;
    const auto is_taken = [&](std::string_view id) {
        return std::ranges::find(agents, id, &DiscoveredAgent::id) != agents.end();
    };
    std::vector<std::string_view> known_commands;
    for (const auto& agent : agent_adapters()) {
        if (agent.keywords.empty()) continue;
        known_commands.insert(known_commands.end(), agent.binaries.begin(), agent.binaries.end());
        if (means(query, agent)) agents.push_back(search.meant(agent, programs));
    }
    for (const auto& program : programs) {
        if (std::ranges::find(known_commands, command_name(program)) != known_commands.end())
            continue;
        auto agent = search.unknown(program);
        if (!is_taken(agent.id)) agents.push_back(std::move(agent));
    }
    std::optional<std::vector<fs::path>> all_programs;
    for (const auto& agent : agent_adapters()) {
        if (is_taken(agent.id) || !mentions(agent, query)) continue;
        if (!all_programs) all_programs = programs_on_path(user);
        agents.push_back(search.listed(agent, *all_programs));
    }
    return in_order(std::move(agents));
}

TakeoverProfile discovered_to_profile(const DiscoveredAgent& agent,
                                      const std::optional<std::string>& folder, const User& user) {
    TakeoverProfile profile;
    profile.id = agent.id;
    profile.name = agent.name;
    profile.vendor = agent.vendor;
    profile.description = fmt::format("由环境发现添加 · {}", core::join(agent.hit_reasons, "；"));
    profile.protocol = agent.protocol;
    profile.env_vars = agent.env_vars;
    profile.clear_vars = agent.clear_vars;
    profile.settings_path = agent.settings_path;
    profile.skill_dirs = agent.skill_dirs;
    profile.launch_command = agent.launch_command;

    const std::string chosen(core::trim(folder.value_or("")));
    if (auto root = expand_home(chosen, user.home)) {
        if (!root->has_filename()) root = root->parent_path();  // the user wrote "folder/"
        const bool is_skills = core::ascii_lower(root->filename().string()) == "skills";
        profile.settings_path = (is_skills ? root->parent_path() : *root).string();
        profile.skill_dirs.push_back((is_skills ? *root : *root / "skills").string());
    } else if (!chosen.empty()) {
        profile.settings_path = chosen;
    }
    if (profile.settings_path) profile.settings_dirs = {*profile.settings_path};
    return profile;
}

}  // namespace ravo::takeover
