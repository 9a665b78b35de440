// What the program tells about itself.
//
//     log::warning("key pool not saved", {{"error", error.message}, {"path", path}});
//
// An event is a fixed message and named fields, so that logs can be searched. Where events go is
// decided once, at start-up (platform/logging.hpp); until then they are dropped. Secrets are
// masked before they are logged (core/text.hpp, mask_secret).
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

    // The value as people read it.
    std::string text() const;
};

// Receives events from any thread. The views in them end with the call.
class Sink {
public:
    virtual ~Sink() = default;
    virtual void write(Level level, std::string_view message, std::span<const Field> fields) = 0;
};

// Returns the sink that was in use before. The caller keeps both alive while events can come.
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
