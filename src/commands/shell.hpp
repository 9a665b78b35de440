// What commands need of the program's windows.
//
// A program without windows passes a plain Shell, which does nothing. Calls may come from any
// thread.
#pragma once

#include <string_view>

#include "core/json.hpp"

namespace ravo::commands {

class Shell {
public:
    virtual ~Shell() = default;
    // Tells every page of the program, the calling one too.
    virtual void emit(std::string_view /*event*/, json::value /*payload*/ = nullptr) {}
};

}  // namespace ravo::commands
