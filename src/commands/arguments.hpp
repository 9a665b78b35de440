// The arguments that a page sends with a command. The window and the console name their arguments
// differently and have different error messages. Commands don't have to know that.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"

namespace ravo::commands {

struct Parameter {
    std::string_view name;  // in camel case
    bool alone = false;     // the console also accepts the value without its name

    constexpr Parameter(const char* name = "") : name(name) {}
};
constexpr Parameter alone(const char* name) {
    Parameter parameter(name);
    parameter.alone = true;
    return parameter;
}

class Arguments {
public:
    virtual ~Arguments() = default;
    // Returns null when the page did not send the argument.
    virtual const json::value* find(const Parameter& parameter) const = 0;
    virtual core::Error missing(const Parameter& parameter) const = 0;
    virtual core::Error refused(const Parameter& parameter, const core::Error& why) const = 0;
};

// The window sends an object with the exact names.
class WindowArguments : public Arguments {
public:
    WindowArguments(std::string_view command, const json::value& given)
        : command_(command), given_(given) {}

    const json::value* find(const Parameter& parameter) const override;
    core::Error missing(const Parameter& parameter) const override;
    core::Error refused(const Parameter& parameter, const core::Error& why) const override;

private:
    std::string command_;
    const json::value& given_;
};

// The console sends names in camel or snake case. A parameter that is `alone` may also be called
// "arg" or "value", be the only member of an object under any name, or be sent without an object.
class ConsoleArguments : public Arguments {
public:
    explicit ConsoleArguments(const json::value& given) : given_(given) {}

    const json::value* find(const Parameter& parameter) const override;
    core::Error missing(const Parameter& parameter) const override;
    core::Error refused(const Parameter& parameter, const core::Error& why) const override;

private:
    const json::value& given_;
};

}  // namespace ravo::commands
