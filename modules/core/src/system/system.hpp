// Process-wide state of the runtime.
#pragma once

#include "kestrix2/core/error.hpp"

namespace kx {

extern bool dumpErrors;  // write each error to the log

// Hands a line to the platform's log. False where the platform has none.
bool writePlatformLog(int priority, const char* tag, const char* text);

// Reads a setting while the library loads, where nobody could catch an error: a malformed value is reported and the
// default kept. `read` is one of the readers of configuration.hpp.
template <class T>
T settingAtLoad(T (*read)(const char*, T), const char* name, T defaultValue) {
    try {
        return read(name, defaultValue);
    } catch (const Exception&) {
        return defaultValue;
    }
}

}  // namespace kx
