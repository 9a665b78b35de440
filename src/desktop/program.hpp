// Runs the desktop program from start to end.
#pragma once

#include "core/environment.hpp"

namespace ravo::desktop {

// Returns the exit status.
int run_program(int argc, char** argv, const core::Environment& environment);

}  // namespace ravo::desktop
