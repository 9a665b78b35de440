#include "core/error.hpp"

#include <stdexcept>

namespace ravo::core {

Error::Error(std::initializer_list<std::string_view> message_and_causes) {
    for (const auto& text : message_and_causes)
        if (&text == message_and_causes.begin())
            message = text;
        else
            causes.emplace_back(text);
}

std::string Error::chain() const {
    std::string text = message;
    for (const auto& cause : causes) text += ": " + cause;
    return text;
}

Error wrap(std::string_view message, const Error& cause) {
    Error error{message, cause.message};
    error.causes.insert(error.causes.end(), cause.causes.begin(), cause.causes.end());
    error.code = cause.code;
    return error;
}

Error system_error(int errno_value) {
    const std::error_code code(errno_value, std::generic_category());
    Error error{code.message()};
    error.code = code;
    return error;
}

void throw_exception_from_error(const Error& error, const boost::source_location&) {
    throw std::runtime_error(error.chain());
}

}  // namespace ravo::core
