// What a page gave along with a call. Window and console name arguments, and word complaints, in
// their own ways; the commands know nothing of it.
#pragma once

#include <string>
#include <string_view>

#include "core/error.hpp"
#include "core/json.hpp"

namespace ravo::commands {

struct Parameter {
    std::string_view name;  // in camel case
    bool alone = false;     // the console takes its value also without the name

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
    // Nothing when it was not given.
    virtual const json::value* find(const Parameter& parameter) const = 0;
    virtual core::Error missing(const Parameter& parameter) const = 0;
    virtual core::Error refused(const Parameter& parameter, const core::Error& why) const = 0;
};

// An object with the exact names.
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

// Names in camel or snake case. A parameter that stands alone takes "arg", "value", its own name,
// the only member of an object, or the value that stands in place of the object.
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
