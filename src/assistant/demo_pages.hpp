// The games of demo.hpp, each a whole page.
#pragma once

#include <string_view>

namespace ravo::assistant {

extern const std::string_view kSnakePage;
extern const std::string_view kTetrisPage;

}  // namespace ravo::assistant
