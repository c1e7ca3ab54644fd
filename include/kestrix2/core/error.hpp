// Failures: one exception type, one road to it, and the checks that lead there.
//
// A failed check names itself: the error carries the text of the condition, the function it stands in, and the
// source file (without its ending) and line. Callers may compare the code and the text, so these are part of the
// interface: where a condition is written anew, `KX_Check` keeps its text.
#pragma once

#include <cstdarg>
#include <exception>
#include <string>

#include "kestrix2/core/defs.h"

namespace kx {

namespace Error {
enum Code {
    Ok = 0,
    Backtrace = -1,
    Unspecified = -2,
    Internal = -3,
    NoMemory = -4,
    BadArgument = -5,
    NoConvergence = -7,
    AutoTrace = -8,
    BadStep = -13,
    BadChannels = -15,
    BadDepth = -17,
    BadChannelOfInterest = -24,
    NullPointer = -27,
    BadSize = -201,
    DivisionByZero = -202,
    InplaceNotSupported = -203,
    ObjectNotFound = -204,
    UnmatchedFormats = -205,
    BadFlag = -206,
    BadPoint = -207,
    BadMask = -208,
    UnmatchedSizes = -209,
    UnsupportedFormat = -210,
    OutOfRange = -211,
    ParseError = -212,
    NotImplemented = -213,
    BadMemoryBlock = -214,
    AssertionFailed = -215,
    GpuNotSupported = -216,
    GpuApiCall = -217,
    OpenGlNotSupported = -218,
    OpenGlApiCall = -219,
    OpenCLApiCall = -220
};
}  // namespace Error

// What every failure of the library throws. `what()` is the formatted text; the fields keep its parts.
class KX_API Exception : public std::exception {
public:
    Exception();
    Exception(int code, const std::string& description, const std::string& function, const std::string& file, int line);
    Exception(const Exception&);
    Exception& operator=(const Exception&);
    ~Exception() override;

    const char* what() const noexcept override;
    void formatMessage();  // rebuilds `text` from the other fields

    std::string text;
    int code = 0;
    std::string description;
    std::string function;
    std::string file;
    int line = 0;
};

// Reports the failure (to the installed handler, else to the log) and throws it.
[[noreturn]] KX_API void error(const Exception& exc);
[[noreturn]] KX_API void error(int code, const std::string& description, const char* function, const char* file,
                               int line);

using ErrorHandler = int (*)(int code, const char* function, const char* description, const char* file, int line,
                             void* userdata);

// Installs `handler` in place of the log (null restores the log) and returns the previous one. A handler observes an
// error; it cannot stop the throw. With KESTRIX_DUMP_ERRORS=0 in the environment the log stays silent.
KX_API ErrorHandler redirectError(ErrorHandler handler, void* userdata = nullptr, void** prevUserdata = nullptr);
// Whether errors stop in the debugger before they are thrown. Returns the previous setting.
KX_API bool setBreakOnError(bool flag);

// printf-style formatting into a string of exactly the formatted length.
//
// C++20 has a `std::format` too: beside `using namespace std` write `kx::format`.
KX_API std::string format(const char* fmt, ...) __attribute__((format(printf, 1, 2)));

// As the C library's, with a length below 0 taken as 0.
KX_API int kx_snprintf(char* buf, int len, const char* fmt, ...) __attribute__((format(printf, 3, 4)));
KX_API int kx_vsnprintf(char* buf, int len, const char* fmt, va_list args) __attribute__((format(printf, 3, 0)));

namespace detail {

// Where a check stands. `file` is the path as the compiler gives it; the error names it from the source root.
[[noreturn]] KX_API void fail(int code, const char* text, const char* function, const char* file, int line);
[[noreturn]] KX_API void fail(int code, const std::string& text, const char* function, const char* file, int line);

}  // namespace detail
}  // namespace kx

#define KX_Error(code, message) ::kx::detail::fail(code, message, __func__, __FILE__, __LINE__)

// Raises `code` with `message` unless the condition holds. The second form names another function than that in which
// the check stands. Callers may compare these names, so they are part of the interface even where no such function
// exists.
#define KX_Require(expr, code, message) KX_RequireIn(__func__, expr, code, message)
#define KX_RequireIn(function, expr, code, message)                                                        \
    do {                                                                                                   \
        if (__builtin_expect(!(expr), 0)) ::kx::detail::fail(code, message, function, __FILE__, __LINE__); \
    } while (false)

// Assertion whose error text is the condition itself, or a given text where good C++ reads differently.
#define KX_Assert(...) KX_Require((__VA_ARGS__), ::kx::Error::AssertionFailed, #__VA_ARGS__)
#define KX_Check(expr, text) KX_Require(expr, ::kx::Error::AssertionFailed, text)
// The same in the name of another function.
#define KX_AssertIn(function, ...) KX_RequireIn(function, (__VA_ARGS__), ::kx::Error::AssertionFailed, #__VA_ARGS__)
#define KX_CheckIn(function, expr, text) KX_RequireIn(function, expr, ::kx::Error::AssertionFailed, text)
