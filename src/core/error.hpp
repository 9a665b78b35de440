// How an operation reports that it failed.
//
// The message is written for the user. The causes behind it help to find out more: windows and
// pages show the message alone, the command line prints the whole chain.
#pragma once

#include <boost/system/result.hpp>
#include <initializer_list>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace ravo::core {

struct Error {
    std::string message;
    std::vector<std::string> causes;  // the nearest first
    std::error_code code;             // set when the operating system reported the failure

    Error() = default;
    // Error{"message"}, Error{"message", "cause"}: in braces, so that a text alone never turns
    // into a failure by itself.
    Error(std::initializer_list<std::string_view> message_and_causes);

    bool is(std::errc condition) const { return code == condition; }

    // "message: cause: cause".
    std::string chain() const;
};

template <class T>
using Result = boost::system::result<T, Error>;

// Puts a message of our own in front of a failure from further down.
Error wrap(std::string_view message, const Error& cause);

// A failure of the operating system; `errno_value` is what the failing call left in errno.
Error system_error(int errno_value);

// Result<T>::value() on a failure ends here.
[[noreturn]] void throw_exception_from_error(const Error& error, const boost::source_location&);

}  // namespace ravo::core
