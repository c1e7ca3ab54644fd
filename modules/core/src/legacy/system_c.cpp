// The C interface of the runtime.
#include "kestrix2/core/core_c.h"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/parallel.hpp"
#include "kestrix2/core/system.hpp"

// Forwards to the C++ error handling, with an empty text in place of a null description.
void kxError(int code, const char* function, const char* description, const char* file, int line) {
    kx::error(code, description ? description : "", function, file, line);
}
KxErrorCallback kxRedirectError(KxErrorCallback handler, void* userdata, void** prevUserdata) {
    return kx::redirectError(handler, userdata, prevUserdata);
}

// Translates by searching the table. Several statuses share `BadArgument`, so the way back is not
// unique. A status that is not listed, 0 included, gives `Unspecified`.
int kxErrorFromZmpStatus(int status) {
    using namespace kx::Error;
    static constexpr struct {
        int status;
        Code code;
    } table[] = {
        {-1, BadSize},
        {-2, NullPointer},
        {-3, NoMemory},
        {-6, BadPoint},
        {-7, BadArgument},
        {-10, BadArgument},
        {-11, DivisionByZero},
        {-12, BadFlag},
        {-29, BadStep},
        {-44, BadArgument},
        {-49, BadArgument},
        {-102, BadChannels},
        {-103, BadChannelOfInterest},
        {-104, UnmatchedFormats},
        {-107, BadDepth},
        {-109, NoConvergence},
        {-110, ObjectNotFound},
        {-112, InplaceNotSupported},
        {-113, BadMemoryBlock},
    };
    for (const auto& entry : table)
        if (entry.status == status) return entry.code;
    return Unspecified;
}

// This error state is a constant: the setters ignore what they get, and the getters report 0
// whatever has happened before. kxGetErrInfo() leaves its output arguments untouched.
int kxGetErrStatus() { return 0; }
void kxSetErrStatus(int) {}
int kxGetErrMode() { return 0; }
int kxSetErrMode(int) { return 0; }
int kxGetErrInfo(const char**, const char**, const char**, int*) { return 0; }
// The three reporters ignore their arguments and return 0, so none of them prints or shows
// anything.
int kxNulDevReport(int, const char*, const char*, const char*, int, void*) { return 0; }
int kxStdErrReport(int, const char*, const char*, const char*, int, void*) { return 0; }
int kxGuiBoxReport(int, const char*, const char*, const char*, int, void*) { return 0; }

// Blocks from here must go back through kxFree_(), not free(), because the two form a pair over
// fastMalloc() and fastFree().
void* kxAlloc(size_t size) { return kx::fastMalloc(size); }
void kxFree_(void* block) { kx::fastFree(block); }

int kxCheckHardwareSupport(int feature) { return kx::checkHardwareSupport(feature); }
int kxUseOptimized(int flag) {
    // Read before the change, so that a caller can restore the former setting with the returned
    // value.
    const int previous = kx::useOptimized();
    kx::setUseOptimized(flag != 0);
    return previous;
}
int64 kxGetTickCount() { return kx::getTickCount(); }
// Scaled down by a million: a frequency of 1e9 is returned as 1000.
double kxGetTickFrequency() { return kx::getTickFrequency() / 1e6; }

void kxSetNumThreads(int count) { kx::setNumThreads(count); }
int kxGetNumThreads() { return kx::getNumThreads(); }
int kxGetThreadNum() { return kx::getThreadNum(); }
