// Loops that could be shared among threads. The library has none: the caller's thread does it all.
#include "kestrix2/core/parallel.hpp"

#include <cstdio>
#include <cstring>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/configuration.hpp"

namespace kx {

ParallelLoopBody::~ParallelLoopBody() = default;

void parallel_for_(const Range& range, const ParallelLoopBody& body, double) {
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
    return configured == 0 ? 2 : std::max(1, configured);
}

namespace {

// Counts the processors in a list of numbers and ranges, such as "0-3,6,8-9".
int countProcessors(char* list) {
    int count = 0;
    for (char* piece; (piece = strsep(&list, ",")) != nullptr;) {
        int first = 0, last = 0;
        if (std::strchr(piece, '-')) std::sscanf(piece, "%d-%d", &first, &last);
        count += last - first + 1;
    }
    return std::max(1, count);
}

struct Processors {
    int count = 1;

    Processors() {
        char line[2000];
        FILE* const file = std::fopen("/sys/devices/system/cpu/possible", "r");
        if (!file) return;
        if (std::fgets(line, sizeof line, file)) count = countProcessors(line);
        std::fclose(file);
    }
};

}  // namespace

int getNumberOfCPUs() { return lazySingleton<Processors>().count; }

}  // namespace kx
