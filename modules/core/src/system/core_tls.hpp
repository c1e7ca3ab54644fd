// What the library keeps for each thread that calls it.
#pragma once

#include "kestrix2/core/ocl.hpp"
#include "kestrix2/core/rng.hpp"
#include "kestrix2/core/tls.hpp"

namespace kx {

struct CoreTLSData {
    RNG defaultRng;
    int deviceIndex = 0;  // of the OpenCL interface, as the next two
    ocl::Queue defaultQueue;
    int openclMode = -1;  // 1 on, 0 off, -1 while undecided
    int zmpMode = -1;     // of the separate primitives, likewise
    int zmpNotExactMode = -1;
};

TLSData<CoreTLSData>& getCoreTlsData();

}  // namespace kx
