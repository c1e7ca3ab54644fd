// Measuring points inside the library, kept as an interface only: they record nothing and compile to nothing.
#pragma once

#include <string>

#include "kestrix2/core/tls.hpp"

namespace kx {

namespace utils::trace::details {

// Spans the scope it stands in.
class Region {
public:
    struct LocationStaticStorage {
        void* extra;
        const char* name;
        const char* file;
        int line;
        int flags;
    };

    explicit Region(const LocationStaticStorage&) {}
    ~Region() {
        if (implFlags) destroy();
    }
    Region(const Region&) = delete;
    Region& operator=(const Region&) = delete;

    void destroy() { impl = nullptr; }

private:
    void* impl = nullptr;
    int implFlags = 0;
};

struct TraceArg {
    const char* name;
};
inline void traceArg(const TraceArg&, const char*) {}
inline void traceArg(const TraceArg&, int) {}
inline void traceArg(const TraceArg&, int64) {}
inline void traceArg(const TraceArg&, double) {}

}  // namespace utils::trace::details

namespace instr {

enum TYPE { TYPE_GENERAL };
enum IMPL { IMPL_PLAIN };
enum FLAGS { FLAGS_NONE };

struct NodeDataTls {
    uint64 ticks = 0;
};

// One measured call site.
struct NodeData {
    // The ticks of each thread; a copied node counts for itself.
    struct ThreadTicks : TLSData<NodeDataTls> {
        ThreadTicks() = default;
        ThreadTicks(const ThreadTicks&) : TLSData() {}
        ThreadTicks& operator=(const ThreadTicks&) { return *this; }
    };

    NodeData(const char* functionName_ = nullptr, const char* fileName_ = nullptr, int lineNumber_ = 0,
             void* returnAddress_ = nullptr, bool alwaysExpand_ = false, TYPE type = TYPE_GENERAL,
             IMPL implementation = IMPL_PLAIN)
        : functionName(functionName_ ? functionName_ : ""),
          instrumentationType(type),
          implementationType(implementation),
          fileName(fileName_),
          lineNumber(lineNumber_),
          returnAddress(returnAddress_),
          alwaysExpand(alwaysExpand_) {}

    std::string functionName;
    TYPE instrumentationType;
    IMPL implementationType;
    const char* fileName;
    int lineNumber;
    void* returnAddress;
    bool alwaysExpand;
    bool hasError = false;
    int callCount = 0;
    uint64 totalTicks = 0;
    ThreadTicks threadTicks;
    int threadCount = 1;
};

// Whether two calls count as one site. File names are compared as pointers.
inline bool operator==(const NodeData& a, const NodeData& b) {
    return a.lineNumber == b.lineNumber && a.functionName == b.functionName && a.fileName == b.fileName &&
           (a.returnAddress == b.returnAddress || !a.alwaysExpand);
}

inline bool useInstrumentation() { return false; }
inline void setUseInstrumentation(bool) {}
inline NodeData* getTrace() { return nullptr; }
inline void resetTrace() {}
inline void setFlags(FLAGS) {}
inline FLAGS getFlags() { return FLAGS_NONE; }

}  // namespace instr
}  // namespace kx

// Opens a region for the rest of the function.
#define KX_TRACE_FUNCTION()                                                                        \
    static constexpr ::kx::utils::trace::details::Region::LocationStaticStorage traceLocation_ = { \
        nullptr, __PRETTY_FUNCTION__, __FILE__, __LINE__, 0};                                      \
    const ::kx::utils::trace::details::Region traceRegion_(traceLocation_)
