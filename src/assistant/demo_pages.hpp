// The games of demo.hpp. Each is a whole HTML page.
#pragma once

#include <string_view>

namespace ravo::assistant {

extern const std::string_view kSnakePage;
extern const std::string_view kTetrisPage;

}  // namespace ravo::assistant
