#include "core/log.hpp"

namespace ravo::core::log {
namespace {
std::atomic<Sink*> current{nullptr};
}

Sink* set_sink(Sink* sink) {
    return current.exchange(sink);
}

void write(Level level, std::string_view message, std::initializer_list<Field> fields) {
    if (Sink* sink = current.load(std::memory_order_acquire))
        sink->write(level, message, {fields.begin(), fields.size()});
}

}  // namespace ravo::core::log
