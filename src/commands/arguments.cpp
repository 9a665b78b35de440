#include "commands/arguments.hpp"

#include <fmt/format.h>

#include "core/text.hpp"

namespace ravo::commands {
namespace {

// Turns "profileId" into "profile_id".
std::string snake_case(std::string_view name) {
    std::string text;
    for (const char c : name) {
        const bool capital = c >= 'A' && c <= 'Z';
        if (capital) text += '_';
        text += capital ? static_cast<char>(c - 'A' + 'a') : c;
    }
    return text;
}

}  // namespace

const json::value* WindowArguments::find(const Parameter& parameter) const {
    return core::find(&given_, parameter.name);
}

core::Error WindowArguments::missing(const Parameter& parameter) const {
    return refused(parameter,
                   {fmt::format("command {} missing required key {}", command_, parameter.name)});
}

core::Error WindowArguments::refused(const Parameter& parameter, const core::Error& why) const {
    return {fmt::format("invalid args `{}` for command `{}`: {}", parameter.name, command_,
                        why.message)};
}

const json::value* ConsoleArguments::find(const Parameter& parameter) const {
    if (!parameter.alone) {
        const auto* value = core::find(&given_, parameter.name);
        return value ? value : core::find(&given_, snake_case(parameter.name));
    }
    for (const auto name : {std::string_view("arg"), std::string_view("value"), parameter.name})
        if (const auto* value = core::find(&given_, name)) return value;
    static const json::value nothing;
    const auto* object = given_.if_object();
    if (!object) return &given_;
    return object->size() == 1 ? &object->begin()->value() : &nothing;
}

core::Error ConsoleArguments::missing(const Parameter& parameter) const {
    const std::string other = snake_case(parameter.name);
    return {
        fmt::format("缺少参数: {}{}", parameter.name, other == parameter.name ? "" : "/" + other)};
}

core::Error ConsoleArguments::refused(const Parameter&, const core::Error& why) const {
    return {"参数格式错误: " + why.message};
}

}  // namespace ravo::commands
