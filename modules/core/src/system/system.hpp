// Process-wide state of the runtime.
#pragma once

#include <type_traits>

#include "kestrix2/core/error.hpp"

namespace kx {

extern bool dumpErrors;  // write each error to the log

void freeKeptBlocks();  // gives the system those that fastFree keeps for the next fastMalloc

// Hands a line to the platform's log. False where the platform has none.
bool writePlatformLog(int priority, const char* tag, const char* text);

// Reads a setting that holds for the life of the process, which should not fail for it: a malformed value is reported
// once and the default kept. `read` is one of the readers of configuration.hpp.
template <class T>
T lastingSetting(T (*read)(const char*, T), const char* name, std::type_identity_t<T> defaultValue) {
    try {
        return read(name, defaultValue);
    } catch (const Exception&) {
        return defaultValue;
    }
}

}  // namespace kx
