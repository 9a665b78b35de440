// The environment variables of a program, as an ordinary value.
//
// main() copies the variables once at start. The copy is passed on as an argument, edited like any
// other value and handed to child programs. The environment of the process itself never changes,
// because libraries read it from other threads at any time.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::core {

class Environment {
public:
    Environment() = default;
    Environment(std::initializer_list<std::pair<const std::string, std::string>> variables)
        : variables_(variables) {}
    static Environment from_process();

    std::optional<std::string> get(std::string_view name) const;
    void set(std::string name, std::string value);
    void remove(std::string_view name);

    // Returns one text "NAME=value" for each variable.
    std::vector<std::string> lines() const;

    bool operator==(const Environment&) const = default;

private:
    std::map<std::string, std::string, std::less<>> variables_;
};

}  // namespace ravo::core
