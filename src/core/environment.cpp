#include "core/environment.hpp"

#include <unistd.h>

namespace ravo::core {

Environment Environment::from_process() {
    Environment environment;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view line = *entry;
        const auto equals = line.find('=');
        // When a variable is there twice, the first one counts, as in getenv.
        if (equals != std::string_view::npos)
            environment.variables_.emplace(line.substr(0, equals), line.substr(equals + 1));
    }
    return environment;
}

std::optional<std::string> Environment::get(std::string_view name) const {
    const auto found = variables_.find(name);
    if (found == variables_.end()) return std::nullopt;
    return found->second;
}

void Environment::set(std::string name, std::string value) {
    variables_.insert_or_assign(std::move(name), std::move(value));
}

void Environment::remove(std::string_view name) {
    if (const auto found = variables_.find(name); found != variables_.end())
        variables_.erase(found);
}

std::vector<std::string> Environment::lines() const {
    std::vector<std::string> lines;
    lines.reserve(variables_.size());
    for (const auto& [name, value] : variables_) lines.push_back(name + "=" + value);
    return lines;
}

}  // namespace ravo::core
