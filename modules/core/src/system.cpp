// Process-wide state, set while the library loads.
#include "system.hpp"

namespace kx {

bool dumpErrors = true;

void debuggingBreak() {}

}  // namespace kx
