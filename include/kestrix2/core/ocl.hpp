// The interface of an OpenCL back end, which this library does not have.
//
// Whoever asks for a platform, a device or a queue learns from empty values, not from errors, that there is none. Only
// making a program, a kernel or an image raises error -220. Sources of programs need no device and work in full.
#pragma once

#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "kestrix2/core/system.hpp"
#include "kestrix2/core/umat.hpp"

namespace kx::ocl {

inline bool haveOpenCL() { return false; }
inline bool haveAmdBlas() { return false; }
inline bool haveAmdFft() { return false; }
inline bool haveSVM() { return false; }
inline void finish() {}

// Whether the calling thread uses OpenCL. It can be switched off, but not on where there is none.
KX_API bool useOpenCL();
KX_API void setUseOpenCL(bool flag);

namespace internal {
// Settings of the environment, read once: KESTRIX_OPENCL_FORCE and KESTRIX_OPENCL_PERF_CHECK_BYPASS.
KX_API bool isOpenCLForced();
KX_API bool isPerformanceCheckBypassed();
}  // namespace internal

// A device, of which nothing is known but the handle that the caller gave.
class KX_API Device {
public:
    Device() = default;
    explicit Device(void* handle) : handle_(handle) {}
    void set(void* handle) { handle_ = handle; }
    void* ptr() const { return handle_; }

    static const Device& getDefault();  // without a handle

    bool isExtensionSupported(const std::string&) const { return false; }
    void maxWorkItemSizes(size_t*) const {}

#define KX_UNKNOWN(type, name) \
    type name() const { return {}; }
#define KX_VECTOR_WIDTH(of) KX_UNKNOWN(int, nativeVectorWidth##of) KX_UNKNOWN(int, preferredVectorWidth##of)
    // clang-format off
    KX_UNKNOWN(std::string, name) KX_UNKNOWN(std::string, version) KX_UNKNOWN(std::string, extensions)
    KX_UNKNOWN(std::string, vendorName) KX_UNKNOWN(std::string, driverVersion)
    KX_UNKNOWN(std::string, OpenCL_C_Version) KX_UNKNOWN(std::string, OpenCLVersion)
    KX_UNKNOWN(bool, available) KX_UNKNOWN(bool, compilerAvailable) KX_UNKNOWN(bool, linkerAvailable)
    KX_UNKNOWN(bool, endianLittle) KX_UNKNOWN(bool, errorCorrectionSupport) KX_UNKNOWN(bool, hostUnifiedMemory)
    KX_UNKNOWN(bool, imageSupport) KX_UNKNOWN(bool, imageFromBufferSupport) KX_UNKNOWN(bool, vendorSubgroupsSupport)
    KX_UNKNOWN(int, type) KX_UNKNOWN(int, vendorID) KX_UNKNOWN(int, addressBits)
    KX_UNKNOWN(int, deviceVersionMajor) KX_UNKNOWN(int, deviceVersionMinor) KX_UNKNOWN(int, executionCapabilities)
    KX_UNKNOWN(int, halfFPConfig) KX_UNKNOWN(int, singleFPConfig) KX_UNKNOWN(int, doubleFPConfig)
    KX_UNKNOWN(int, maxClockFrequency) KX_UNKNOWN(int, maxComputeUnits) KX_UNKNOWN(int, maxConstantArgs)
    KX_UNKNOWN(int, maxReadImageArgs) KX_UNKNOWN(int, maxWriteImageArgs) KX_UNKNOWN(int, maxSamplers)
    KX_UNKNOWN(int, maxWorkItemDims) KX_UNKNOWN(int, memBaseAddrAlign) KX_UNKNOWN(int, localMemType)
    KX_UNKNOWN(int, imagePitchAlignment) KX_UNKNOWN(int, imageBaseAddressAlignment)
    KX_UNKNOWN(int, globalMemCacheType) KX_UNKNOWN(int, globalMemCacheLineSize)
    KX_UNKNOWN(size_t, globalMemCacheSize) KX_UNKNOWN(size_t, globalMemSize) KX_UNKNOWN(size_t, localMemSize)
    KX_UNKNOWN(size_t, maxConstantBufferSize) KX_UNKNOWN(size_t, maxMemAllocSize) KX_UNKNOWN(size_t, maxParameterSize)
    KX_UNKNOWN(size_t, maxWorkGroupSize) KX_UNKNOWN(size_t, printfBufferSize)
    KX_UNKNOWN(size_t, profilingTimerResolution) KX_UNKNOWN(size_t, imageMaxBufferSize)
    KX_UNKNOWN(size_t, imageMaxArraySize) KX_UNKNOWN(size_t, image2DMaxWidth) KX_UNKNOWN(size_t, image2DMaxHeight)
    KX_UNKNOWN(size_t, image3DMaxWidth) KX_UNKNOWN(size_t, image3DMaxHeight) KX_UNKNOWN(size_t, image3DMaxDepth)
    KX_VECTOR_WIDTH(Char) KX_VECTOR_WIDTH(Short) KX_VECTOR_WIDTH(Int) KX_VECTOR_WIDTH(Long)
    KX_VECTOR_WIDTH(Half) KX_VECTOR_WIDTH(Float) KX_VECTOR_WIDTH(Double);
    // clang-format on
#undef KX_VECTOR_WIDTH
#undef KX_UNKNOWN

private:
    void* handle_ = nullptr;
};

class KX_API Platform {
public:
    static Platform& getDefault();
    void* ptr() const { return nullptr; }
};

class KX_API PlatformInfo {
public:
    PlatformInfo() = default;
    explicit PlatformInfo(void*) {}  // points to the platform's handle

    std::string name() const { return {}; }
    std::string vendor() const { return {}; }
    std::string version() const { return {}; }
    int deviceNumber() const { return 0; }
    void getDevice(Device& device, int d) const;  // raises error -215, as there is no d-th device
};

inline void getPlatfomsInfo(std::vector<PlatformInfo>&) {}  // adds no platform

// What the copies of an object share. It goes with the last of them, unless the application has set `__termination`.
template <class Impl>
struct Record {
    void addref() { refcount++; }
    void release() {
        if (--refcount == 0 && !__termination) delete static_cast<Impl*>(this);
    }

    std::atomic<int> refcount{1};
};

// A counted pointer to a record; null in an empty object.
template <class Impl>
class Handle {
public:
    Handle() = default;
    explicit Handle(Impl* record) : record_(record) {}  // takes over the reference that a new record comes with
    Handle(const Handle& h) : record_(h.record_) {
        if (record_) record_->addref();
    }
    Handle& operator=(Handle h) {
        std::swap(record_, h.record_);
        return *this;
    }
    ~Handle() {
        if (record_) record_->release();
    }

    explicit operator bool() const { return record_; }
    Impl* operator->() const { return record_; }

private:
    Impl* record_ = nullptr;
};

// The text of a device program, or a binary image of one. Its digest tells it from others.
class KX_API ProgramSource {
public:
    struct Impl;

    ProgramSource() = default;
    ProgramSource(const char* text) : ProgramSource(std::string(text ? text : "")) {}
    ProgramSource(const std::string& text) : ProgramSource({}, {}, text, {}) {}
    ProgramSource(const std::string& module, const std::string& name, const std::string& text,
                  const std::string& digest);  // computed if empty

    // The image is not copied and must outlive the source.
    static ProgramSource fromBinary(const std::string& module, const std::string& name, const uchar* binary,
                                    size_t size, const std::string& buildOptions = {});
    static ProgramSource fromSPIR(const std::string& module, const std::string& name, const uchar* binary, size_t size,
                                  const std::string& buildOptions = {});

    const std::string& source() const;  // for sources made from a text
    std::string hash() const;           // removed: raises error -213

    Handle<Impl> p;
};

struct KX_API ProgramSource::Impl : Record<Impl> {
    enum KIND : int { PROGRAM_SOURCE_CODE, PROGRAM_BINARY };  // 2 and 3 are binary images as well

    explicit Impl(const std::string& text) : Impl({}, {}, text, {}) {}
    Impl(const std::string& module, const std::string& name, const std::string& text, const std::string& digest);
    Impl(KIND kind, const std::string& module, const std::string& name, const uchar* address, size_t length,
         const std::string& buildFlags = {});  // without a digest

    void updateHash(const char* digest = nullptr);  // takes the given digest, or computes it

    KIND kind_;
    std::string moduleName_, programName_;
    std::string codeStr_;                // the text, or
    const uchar* sourceAddr_ = nullptr;  // where a text or an image lies that someone else keeps
    size_t sourceLength_ = 0;
    std::string buildFlags_;
    std::string digest_;
    bool digestReady_ = false;
};

namespace internal {

// A program text that is part of the application, for static tables. The source that it turns into on its first use
// lives as long as the process.
struct KX_API ProgramEntry {
    const char* moduleName;
    const char* programName;
    const char* sourceText;
    const char* sourceDigest;  // null to have it computed
    mutable std::atomic<ProgramSource*> cachedSource{nullptr};

    operator ProgramSource&() const;
};

}  // namespace internal

// A program built from a source, of which there is none: making one raises error -220, as does asking for its parts.
class KX_API Program {
public:
    Program() = default;
    Program(const ProgramSource& source, const std::string& buildOptions, std::string& message) {
        create(source, buildOptions, message);
    }
    bool create(const ProgramSource& source, const std::string& buildOptions, std::string& message);
    void* ptr() const;
    void getBinary(std::vector<char>& binary) const;  // leaves it empty
    std::string getPrefix() const;
    static std::string getPrefix(const std::string& buildOptions);

    // Removed: raise error -213.
    const ProgramSource& source() const;
    bool read(const std::string& binary, const std::string& buildOptions);
    bool write(std::string& binary) const;
};

class KX_API Context {
public:
    Context() = default;
    explicit Context(int) {}  // the type of device
    bool create() { return false; }
    bool create(int) { return false; }

    static Context& getDefault(bool initialize = true);
    void* ptr() const { return nullptr; }
    size_t ndevices() const { return 0; }
    const Device& device(size_t) const { return Device::getDefault(); }

    bool useSVM() const { return false; }
    void setUseSVM(bool enabled);

    Program getProg(const ProgramSource&, const std::string&, std::string&) { return {}; }
    void unloadProg(Program&) {}
};

// Both raise error -220.
KX_API void attachContext(const std::string& platformName, void* platform, void* context, void* device);
KX_API void initializeContextFromHandle(Context& context, void* platform, void* handle, void* device);

// A queue that runs nothing. Copies are the same queue.
class KX_API Queue {
public:
    Queue() = default;
    Queue(const Context& context, const Device& device) { create(context, device); }
    bool create(const Context& context, const Device& device);  // false: it has no handle

    static Queue& getDefault();  // the calling thread's
    void* ptr() const { return nullptr; }
    void finish() {}
    const Queue& getProfilingQueue() const;  // for timed work; an empty queue has none: error -215

private:
    struct Impl;
    Handle<Impl> p;
};

struct Queue::Impl : Record<Impl> {
    Queue profilingQueue;  // empty in one that is itself for profiling
};

class Timer {
public:
    explicit Timer(const Queue&) {}
    void start() {}
    void stop() {}
    uint64 durationNS() const { return 0; }
};

// An image in device memory, which can't be made: raises error -220.
class KX_API Image2D {
public:
    Image2D() = default;
    explicit Image2D(const UMat& src, bool norm = false, bool alias = false);
    static bool canCreateAlias(const UMat&) { return false; }
    static bool isFormatSupported(int depth, int cn, bool norm);
    void* ptr() const { return nullptr; }
};

// One argument of a kernel: an array, a constant block, or room in local memory.
struct KX_API KernelArg {
    enum { LOCAL = 1, READ = 2, WRITE = 4, READ_WRITE = 6, CONSTANT = 8 };

    KernelArg() = default;
    KernelArg(int flags, UMat* m, int widthScale = 1, int inverseWidthScale = 1, const void* data = nullptr,
              size_t dataSize = 0);
    static KernelArg Constant(const Mat& m);  // borrows the elements

    int flags = 0;
    UMat* m = nullptr;
    const void* data = nullptr;
    size_t dataSize = 0;
    int widthScale = 1, inverseWidthScale = 1;  // of the width that goes with an array
};

// A function of a program, which can't be made: raises error -220. An empty one refuses arguments and runs nothing.
class KX_API Kernel {
public:
    Kernel() = default;
    Kernel(const char* name, const Program& program) { create(name, program); }
    Kernel(const char* name, const ProgramSource& source, const std::string& buildOptions,
           std::string* message = nullptr) {
        create(name, source, buildOptions, message);
    }
    bool create(const char*, const Program& program) { return program.ptr(); }
    bool create(const char* name, const ProgramSource&, const std::string&, std::string* = nullptr) {
        return create(name, Program());
    }

    bool empty() const { return true; }
    void* ptr() const { return nullptr; }

    int set(int, const void*, size_t) { return -1; }
    int set(int, const Image2D&) { return -1; }
    int set(int, const UMat&) { return -1; }
    int set(int, const KernelArg&) { return -1; }

    bool run(int /*dims*/, size_t* /*globalSize*/, size_t* /*localSize*/, bool /*sync*/, const Queue& = Queue()) {
        return false;
    }
    bool runTask(bool /*sync*/, const Queue& = Queue()) { return false; }
    int64 runProfiling(int dims, size_t* globalSize, size_t* localSize, const Queue& queue = Queue());  // error -215

    size_t workGroupSize() const { return 0; }
    size_t preferedWorkGroupSizeMultiple() const { return 0; }
    bool compileWorkGroupSize(size_t*) const { return false; }
    size_t localMemSize() const { return 0; }
};

}  // namespace kx::ocl
