#include "core/log.hpp"

#include "core/json.hpp"

namespace ravo::core::log {
namespace {
std::atomic<Sink*> current{nullptr};
}

std::string Field::text() const {
    return std::visit(
        [](auto value) -> std::string {
            if constexpr (std::is_same_v<decltype(value), std::string_view>)
                return std::string(value);
            else if constexpr (std::is_same_v<decltype(value), bool>)
                return value ? "true" : "false";
            else if constexpr (std::is_same_v<decltype(value), double>)
                return number_text(value);
            else
                return std::to_string(value);
        },
        value);
}

Sink* set_sink(Sink* sink) {
    return current.exchange(sink);
}

void write(Level level, std::string_view message, std::initializer_list<Field> fields) {
    if (Sink* sink = current.load(std::memory_order_acquire))
        sink->write(level, message, {fields.begin(), fields.size()});
}

}  // namespace ravo::core::log
