// Loops that could be shared among threads. The library has none: the caller's thread does it all.
#include "kestrix2/core/parallel.hpp"

#include <cstdio>
#include <fstream>
#include <string>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/configuration.hpp"

namespace kx {

// Runs a loop as a single call of its body over the whole range and reports one thread, whatever
// number was set. The default number of threads and the number of processors are figured out apart
// from that, once per process, and do not change how loops run.
ParallelLoopBody::~ParallelLoopBody() = default;

void parallel_for_(const Range& range, const ParallelLoopBody& body, double) {
    // An empty range does not reach the body.
    if (range.start != range.end) body(range);
}

int getNumThreads() { return 1; }
void setNumThreads(int) {}
int getThreadNum() { return 0; }
const char* currentParallelFramework() { return nullptr; }

int defaultNumberOfThreads() {
    struct Configured {
        const int threads =
            static_cast<int>(lastingSetting(utils::getConfigurationParameterSizeT, "KESTRIX_FOR_THREADS_NUM", 0));
    };
    const int configured = lazySingleton<Configured>().threads;
    // Zero means not configured and gives 2. A value that turns negative in the cast to int
    // becomes 1.
    return configured == 0 ? 2 : std::max(1, configured);
}

namespace {

struct Processors {
    int count = 0;

    Processors() {
        std::ifstream list("/sys/devices/system/cpu/possible");  // numbers and ranges, such as "0-3,6,8-9"
        for (std::string piece; std::getline(list, piece, ',');) {
            int first = 0, last = 0;
            // A lone number is a range of one: "0-3,6,8-9" counts 4 + 1 + 2 = 7.
            if (std::sscanf(piece.c_str(), "%d-%d", &first, &last) < 2) last = first;
            count += last - first + 1;
        }
        // If the list can't be opened, the loop sees no piece and the count becomes 1.
        count = std::max(1, count);
    }
};

}  // namespace

int getNumberOfCPUs() { return lazySingleton<Processors>().count; }

}  // namespace kx
