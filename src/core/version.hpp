// The version of both programs. CMakeLists.txt holds it.
#pragma once

#include <string_view>

namespace ravo::core {

std::string_view version();  // "1.2.4"

}  // namespace ravo::core
