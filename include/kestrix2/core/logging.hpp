// Messages about what the library does, as opposed to errors.
#pragma once

#include <string>

#include "kestrix2/core/defs.h"

namespace kx::utils::logging {

enum class LogLevel : int { Disabled, Fatal, Error, Warning, Info, Debug, Verbose };

// Messages above this level are not written. At first what KESTRIX_LOG_LEVEL says, else Warning. From Info on they go
// to standard output, the others to standard error.
KX_API LogLevel getLogLevel();
KX_API LogLevel setLogLevel(LogLevel level);  // returns the previous one

namespace internal {
// Writes a message whatever the level: the caller asks first, and so builds no text in vain.
KX_API void writeLogMessage(LogLevel level, const char* message);
}  // namespace internal

}  // namespace kx::utils::logging

// Writes a message if the level admits it: KX_Log(Warning, "no such directory: " + path). Only then is the text built.
#define KX_Log(level, text)                                                                        \
    do {                                                                                           \
        if (::kx::utils::logging::getLogLevel() >= ::kx::utils::logging::LogLevel::level)          \
            ::kx::utils::logging::internal::writeLogMessage(::kx::utils::logging::LogLevel::level, \
                                                            std::string(text).c_str());            \
    } while (false)
