// The road of every failure: format the text once, tell the handler or the log, throw.
#include "kestrix2/core/error.hpp"

#include <atomic>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <string_view>
#include <utility>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/core_c.h"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/version.hpp"

namespace kx {

namespace {

// Read and changed as a whole, while any thread may raise errors.
struct Redirection {
    // Null while nothing is redirected; errors then go to dump() if dumpErrors is set.
    ErrorHandler handler;
    void* data;
} redirection;

std::atomic<bool> breakOnError{false};

const char* orEmpty(const char* text) { return text ? text : ""; }

// Each line of a description of several lines behind "> ".
std::string quoteLines(const std::string& text) {
    std::string quoted;
    size_t start = 0;
    for (size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1)
        quoted.append("> ").append(text, start, end + 1 - start);
    quoted.append("> ").append(text, start);
    // back() needs a text that is not empty, which holds because formatMessage() calls this only
    // for texts with a line break. "a\nb" becomes "> a\n> b\n".
    if (text.back() != '\n') quoted += '\n';
    return quoted;
}

void dump(const Exception& e) {
    char line[4096];
    // A longer message is cut to fit the buffer, while the exception keeps its full text.
    std::snprintf(line, sizeof line, "Kestrix(%s) Error: %s (%s) in %s, file %s, line %d", KX_VERSION,
                  kxErrorStr(e.code), e.description.c_str(),
                  e.function.empty() ? "unknown function" : e.function.c_str(), e.file.c_str(), e.line);
    constexpr int errorPriority = 6;
    if (!writePlatformLog(errorPriority, "kx::error()", line)) std::fprintf(stderr, "%s\n", line);
}

// Stops in the debugger that traces this process, if there is one.
void breakInDebugger() {
    FILE* const status = std::fopen("/proc/self/status", "r");
    if (!status) return;
    char line[256];
    // Stays 0 through the lines that do not match, and also if the process has no tracer.
    int tracer = 0;
    while (tracer == 0 && std::fgets(line, sizeof line, status)) std::sscanf(line, "TracerPid: %d", &tracer);
    std::fclose(status);
    // Without a debugger this signal would by default end the process, hence the test.
    if (tracer != 0) std::raise(SIGTRAP);
}

}  // namespace

Exception::Exception() = default;
Exception::Exception(int code_, const std::string& description_, const std::string& function_, const std::string& file_,
                     int line_)
    : code(code_), description(description_), function(function_), file(file_), line(line_) {
    // The text is made here, so that what() can return it without allocating or failing.
    formatMessage();
}
Exception::Exception(const Exception&) = default;
Exception& Exception::operator=(const Exception&) = default;
Exception::~Exception() = default;

const char* Exception::what() const noexcept { return text.c_str(); }

// Must run once for an object: it replaces a description of several lines by its quoted form,
// which a second run would quote again.
void Exception::formatMessage() {
    const bool severalLines = description.find('\n') != std::string::npos;
    if (severalLines) description = quoteLines(description);
    const std::string where =
        format("Kestrix(%s) %s:%d: error: (%d:%s)", KX_VERSION, file.c_str(), line, code, kxErrorStr(code));
    // A single line stays in one row with its place: "... error: (-215:Assertion failed) x in
    // function 'f'". Several lines follow below the place as a quoted block.
    if (function.empty())
        text = where + " " + description + (severalLines ? "" : "\n");
    else if (severalLines)
        text = where + " in function '" + function + "'\n" + description;
    else
        text = where + " " + description + " in function '" + function + "'\n";
}

void error(const Exception& exc) {
    // Handler and data are copied together, so that they cannot come from two different
    // redirections. The lock is released before the handler runs.
    const auto [handler, data] = [] {
        const std::lock_guard lock(getInitializationMutex());
        return redirection;
    }();
    // A handler replaces the log but not the exception, which is still thrown after it returns.
    if (handler)
        handler(exc.code, exc.function.c_str(), exc.description.c_str(), exc.file.c_str(), exc.line, data);
    else if (dumpErrors)
        dump(exc);
    // Comes before the throw, while the stack still shows the failing call.
    if (breakOnError) breakInDebugger();
    throw exc;
}

void error(int code, const std::string& description, const char* function, const char* file, int line) {
    error(Exception(code, description, orEmpty(function), orEmpty(file), line));
}

void detail::fail(int code, const std::string& text, const char* function, const char* file, int line) {
    // From the root of the source tree on, and without the ending.
    std::string_view path = orEmpty(file);
    // "/b/modules/core/src/a.cpp" is cut to "modules/core/src/a.cpp", and an installed header
    // starts at "include/kestrix2/". The test for a slash keeps a name like "mymodules/" from
    // matching.
    for (const char* root : {"modules/", "include/kestrix2/"}) {
        const size_t at = path.rfind(root);
        if (at != path.npos && (at == 0 || path[at - 1] == '/')) {
            path.remove_prefix(at);
            break;
        }
    }
    const size_t dot = path.rfind('.');
    // A dot followed by a slash belongs to a directory name and must stay.
    if (dot != path.npos && path.find('/', dot) == path.npos) path = path.substr(0, dot);
    // The view may end before the terminator of the original text, so it is copied into a string
    // first.
    error(code, text, function, std::string(path).c_str(), line);
}

void detail::fail(int code, const char* text, const char* function, const char* file, int line) {
    // The explicit string selects the other overload; passing the pointer on would call this
    // function again without end.
    fail(code, std::string(text), function, file, line);
}

ErrorHandler redirectError(ErrorHandler handler, void* userdata, void** prevUserdata) {
    const std::lock_guard lock(getInitializationMutex());
    // Handing the old handler and its data back lets the caller restore both with a second call.
    const Redirection previous = std::exchange(redirection, {handler, userdata});
    if (prevUserdata) *prevUserdata = previous.data;
    return previous.handler;
}

bool setBreakOnError(bool flag) { return breakOnError.exchange(flag); }

std::string format(const char* fmt, ...) {
    AutoBuffer<char, 1024> buffer;
    for (;;) {
        va_list args;
        // Started anew in each round, because vsnprintf uses the list up.
        va_start(args, fmt);
        const int len = std::vsnprintf(buffer.data(), buffer.size(), fmt, args);
        va_end(args);
        KX_Assert(len >= 0 && "Check format string for errors");
        // The length leaves out the terminator, so 1024 characters do not fit into 1024 bytes and
        // need a second round with 1025.
        if (static_cast<size_t>(len) < buffer.size()) return std::string(buffer.data(), len);
        // Adding a size_t keeps the sum from overflowing an int.
        buffer.allocate(len + size_t(1));
    }
}

int kx_vsnprintf(char* buf, int len, const char* fmt, va_list args) {
    // A negative size counts as 0: nothing is written. The result is the full length even if the
    // text was cut, so callers compare it with len.
    return std::vsnprintf(buf, std::max(len, 0), fmt, args);
}

int kx_snprintf(char* buf, int len, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    const int length = kx_vsnprintf(buf, len, fmt, args);
    va_end(args);
    return length;
}

}  // namespace kx

const char* kxErrorStr(int code) {
    static constexpr struct {
        int code;
        const char* text;
    } texts[] = {
        {0, "No Error"},
        {-1, "Backtrace"},
        {-2, "Unspecified error"},
        {-3, "Internal error"},
        {-4, "Insufficient memory"},
        {-5, "Bad argument"},
        {-7, "Iterations do not converge"},
        {-8, "Autotrace call"},
        {-13, "Image step is wrong"},
        {-15, "Bad number of channels"},
        {-17, "Input image depth is not supported by function"},
        {-24, "Input COI is not supported"},
        {-27, "Null pointer"},
        {-201, "Incorrect size of input array"},
        {-202, "Division by zero occurred"},
        {-203, "Inplace operation is not supported"},
        {-204, "Requested object was not found"},
        {-205, "Formats of input arguments do not match"},
        {-206, "Bad flag (parameter or structure field)"},
        {-207, "Bad parameter of type KxPoint"},
        {-208, "Bad type of mask argument"},
        {-209, "Sizes of input arguments do not match"},
        {-210, "Unsupported format or combination of formats"},
        {-211, "One of arguments' values is out of range"},
        {-212, "Parsing error"},
        {-213, "The function/feature is not implemented"},
        {-214, "Memory block has been corrupted"},
        {-215, "Assertion failed"},
        {-216, "No CUDA support"},
        {-217, "Gpu API call"},
        {-218, "No OpenGL support"},
        {-219, "OpenGL API call"},
    };
    for (const auto& t : texts)
        if (t.code == code) return t.text;
    // Known codes give static texts, but this buffer is reused: the pointer holds its text only
    // until the same thread asks for another unknown code. Negative numbers read as "error",
    // others as "status".
    thread_local char unknown[256];
    std::snprintf(unknown, sizeof unknown, "Unknown %s code %d", code < 0 ? "error" : "status", code);
    return unknown;
}
