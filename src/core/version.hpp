// The version of both programs, which is set in CMakeLists.txt.
#pragma once

#include <string_view>

namespace ravo::core {

std::string_view version();  // such as "1.2.4"

}  // namespace ravo::core
