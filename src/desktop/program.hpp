// The desktop program, from its first line to its last.
#pragma once

#include "core/environment.hpp"

namespace ravo::desktop {

// Answers the exit status.
int run_program(int argc, char** argv, const core::Environment& environment);

}  // namespace ravo::desktop
