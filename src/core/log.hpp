// Writes the program's log.
//
//     log::warning("key pool not saved", {{"error", error.message}, {"path", path}});
//
// An event is a fixed message with named fields, so that logs can be searched. The program decides
// at its start where events go (platform/logging.hpp). Events before that are lost. Mask secrets
// before you log them (mask_secret in core/text.hpp).
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace ravo::core::log {

enum class Level { Debug, Info, Warning, Error };

struct Field {
    std::string_view key;
    std::variant<std::string_view, std::int64_t, std::uint64_t, double, bool> value;

    Field(std::string_view key, std::string_view text) : key(key), value(text) {}
    Field(std::string_view key, const std::string& text)
        : key(key), value(std::string_view(text)) {}
    Field(std::string_view key, const char* text) : key(key), value(std::string_view(text)) {}
    Field(std::string_view key, std::same_as<bool> auto truth) : key(key), value(truth) {}
    Field(std::string_view key, std::signed_integral auto number)
        : key(key), value(std::int64_t(number)) {}
    Field(std::string_view key,
          std::unsigned_integral auto number) requires(!std::same_as<decltype(number), bool>)
        : key(key), value(std::uint64_t(number)) {}
    Field(std::string_view key, std::floating_point auto number)
        : key(key), value(double(number)) {}

    // Returns the value as text for people.
    std::string text() const;
};

// Receives events from any thread. The texts of an event are only valid during the call.
class Sink {
public:
    virtual ~Sink() = default;
    virtual void write(Level level, std::string_view message, std::span<const Field> fields) = 0;
};

// Returns the sink that was used before. The caller must keep both sinks alive as long as other
// threads may log.
Sink* set_sink(Sink* sink);

void write(Level level, std::string_view message, std::initializer_list<Field> fields);

inline void debug(std::string_view message, std::initializer_list<Field> fields = {}) {
    write(Level::Debug, message, fields);
}
inline void info(std::string_view message, std::initializer_list<Field> fields = {}) {
    write(Level::Info, message, fields);
}
inline void warning(std::string_view message, std::initializer_list<Field> fields = {}) {
    write(Level::Warning, message, fields);
}
inline void error(std::string_view message, std::initializer_list<Field> fields = {}) {
    write(Level::Error, message, fields);
}

}  // namespace ravo::core::log
