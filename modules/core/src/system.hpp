// Process-wide state of the runtime.
#pragma once

namespace kx {

extern bool dumpErrors;  // write each error to the log

// Stops in a debugger, if one is attached.
void debuggingBreak();

}  // namespace kx
