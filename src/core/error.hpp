// How an operation reports that it failed.
//
// The message is written for the user. The causes help to find out more. Windows and pages show
// only the message, the command line prints the message and all causes.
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
    std::vector<std::string> causes;  // the nearest cause first
    std::error_code code;             // set when the operating system reported the failure

    Error() = default;
    // Write Error{"message"} or Error{"message", "cause"}. The braces are needed, so that a plain
    // text never becomes a failure by accident.
    Error(std::initializer_list<std::string_view> message_and_causes);

    bool is(std::errc condition) const { return code == condition; }

    // Returns "message: cause: cause".
    std::string chain() const;
};

template <class T>
using Result = boost::system::result<T, Error>;

// Returns an error with a message of our own, and with `cause` as the reason behind it.
Error wrap(std::string_view message, const Error& cause);

// Describes a failed system call. `errno_value` is the value of errno after the call.
Error system_error(int errno_value);

// Result<T>::value() calls this when the result is a failure.
[[noreturn]] void throw_exception_from_error(const Error& error, const boost::source_location&);

}  // namespace ravo::core
