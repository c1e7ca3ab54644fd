// What the library keeps for each thread that calls it.
#pragma once

#include "kestrix2/core/rng.hpp"
#include "kestrix2/core/tls.hpp"

namespace kx {

namespace ocl {
class Queue;
}

struct CoreTLSData {
    RNG defaultRng;
    int deviceIndex = 0;           // of the GPU facade
    Ptr<ocl::Queue> defaultQueue;  // likewise; null until its first use
    int openclMode = -1;           // likewise: on, off, or -1 while undecided
    int zmpMode = -1;              // of the vendor's performance primitives
    int zmpNotExactMode = -1;
};

TLSData<CoreTLSData>& getCoreTlsData();

}  // namespace kx
