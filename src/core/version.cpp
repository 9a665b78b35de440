#include "core/version.hpp"

namespace ravo::core {

std::string_view version() {
    return RAVO_VERSION;
}

}  // namespace ravo::core
