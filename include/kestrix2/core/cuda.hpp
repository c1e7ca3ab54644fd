// The interface of a CUDA back end, which this library does not have.
//
// The types are complete, so that callers and the argument proxies can name them, and headers over memory of the
// caller's can be cut and reshaped. Whatever would need the back end raises error -216.
#pragma once

#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/private.cuda.hpp"

namespace kx::cuda {

// Carries matrix headers over memory that callers provide, while device work ends in
// throw_no_cuda. GpuMat and HostMem build on PitchedHeader, whose accessors decode the packed
// flags word. Their default constructors succeed, as does DeviceInfo's, so the error comes only
// once memory or a device is asked for. Stream, Event and BufferPool already throw on
// construction. A few queries and clean-up calls return a neutral value instead, so a caller can
// ask getCudaEnabledDeviceCount first and take another path without handling exceptions.
class Stream;

// A matrix with a gap behind its rows: what device matrices and page-locked host memory have in common.
struct KX_API PitchedHeader {
    // The type sits in the low 12 bits of flags, beside other bits such as the continuity bit, so
    // compare type() and never flags itself. For KX_16SC3 the code is 3 + (2 << 3) = 19, from
    // which depth() gives 3 and channels() gives 3.
    int type() const { return KX_MAT_TYPE(flags); }
    int depth() const { return KX_MAT_DEPTH(flags); }
    int channels() const { return KX_MAT_CN(flags); }
    // Channel count times the bytes of one channel: KX_16SC3 gives 3 * 2 = 6, where elemSize1()
    // gives 2.
    size_t elemSize() const { return size_t(KX_ELEM_SIZE(flags)); }
    size_t elemSize1() const { return size_t(KX_ELEM_SIZE1(flags)); }
    // Width comes first, so cols precedes rows, the reverse of the (rows, cols) order of the
    // constructors below.
    Size size() const { return {cols, rows}; }
    // Reads a stored bit and doesn't compare step with the row width. Code that changes cols, rows
    // or step by hand must bring the bit up to date as well.
    bool isContinuous() const { return flags & Mat::CONTINUITY_BIT; }
    // Only the pointer counts: a header with 0 rows but a non-null data is not empty.
    bool empty() const { return !data; }

    void updateContinuityFlag();
    void locateROI(Size& wholeSize, Point& ofs) const;

    int flags = Mat::HEADER_MAGIC;
    int rows = 0, cols = 0;
    size_t step = 0;
    uchar* data = nullptr;
    int* refcount = nullptr;  // only a back end would count
    uchar* datastart = nullptr;
    uchar* datatail = nullptr;
};

// There is no destructor and release() does nothing, so a GpuMat never frees what data points to.
// Copies share the same pointer, and the caller must keep the memory alive for as long as any of
// these headers is used.
class KX_API GpuMat : public PitchedHeader {
public:
    class Allocator;

    GpuMat() = default;
    // Always throws, whatever the size, because create() does. Only the constructors that take
    // existing data or another GpuMat can give a header with elements.
    GpuMat(int rows_, int cols_, int type_) { create(rows_, cols_, type_); }
    GpuMat(Size size_, int type_) : GpuMat(size_.height, size_.width, type_) {}
    GpuMat(int rows, int cols, int type, void* data, size_t step = 0);
    // Size holds the width first, so the two are swapped on the way: Size(640, 480) becomes 480
    // rows and 640 columns.
    GpuMat(Size size_, int type_, void* data_, size_t step_ = 0)
        : GpuMat(size_.height, size_.width, type_, data_, step_) {}
    GpuMat(const GpuMat& m, Range rowRange, Range colRange);
    GpuMat(const GpuMat& m, Rect roi);

    GpuMat reshape(int cn, int rows = 0) const;
    GpuMat& adjustROI(int dtop, int dbottom, int dleft, int dright);
    // Leaves all fields as they are, so data stays set and empty() answers as before the call.
    void release() {}
    // Null is a valid answer here, not an error; setDefaultAllocator() throws even when it is
    // given null.
    static Allocator* defaultAllocator() { return nullptr; }

    static void setDefaultAllocator(Allocator*) { throw_no_cuda(); }
    void create(int, int, int) { throw_no_cuda(); }
    void upload(InputArray) { throw_no_cuda(); }
    void upload(InputArray, Stream&) { throw_no_cuda(); }
    void download(OutputArray) const { throw_no_cuda(); }
    void download(OutputArray, Stream&) const { throw_no_cuda(); }
    void copyTo(OutputArray) const { throw_no_cuda(); }
    void copyTo(OutputArray, Stream&) const { throw_no_cuda(); }
    void copyTo(OutputArray, InputArray, Stream&) const { throw_no_cuda(); }
    // Has no return statement although it promises a reference, as do other stubs here with a
    // result. This is well defined only while throw_no_cuda never returns.
    GpuMat& setTo(Scalar, Stream&) { throw_no_cuda(); }
    GpuMat& setTo(Scalar, InputArray, Stream&) { throw_no_cuda(); }
    void convertTo(OutputArray, int, Stream&) const { throw_no_cuda(); }
    void convertTo(OutputArray, int, double, double, Stream&) const { throw_no_cuda(); }

    Allocator* allocator = nullptr;
};

class KX_API HostMem : public PitchedHeader {
public:
    enum AllocType { PAGE_LOCKED = 1, SHARED = 2, WRITE_COMBINED = 4 };

    // Just records the kind of memory; nothing is allocated, so a default HostMem can be made and
    // passed around. The error comes with create().
    explicit HostMem(AllocType type = PAGE_LOCKED) : allocType(type) {}

    HostMem reshape(int cn, int rows = 0) const;
    void release() {}

    static MatAllocator* getAllocator(AllocType = PAGE_LOCKED) { throw_no_cuda(); }
    void create(int, int, int) { throw_no_cuda(); }
    GpuMat createGpuMatHeader() const { throw_no_cuda(); }

    AllocType allocType;
};

// Both constructors and Null() throw, so callers can't obtain a Stream to pass on. The overloads
// that take a Stream& exist so that such calls compile.
class Stream {
public:
    using StreamCallback = void (*)(int status, void* userData);
    class Impl;

    Stream() { throw_no_cuda(); }
    explicit Stream(const Ptr<GpuMat::Allocator>&) { throw_no_cuda(); }
    bool queryIfComplete() const { throw_no_cuda(); }
    void waitForCompletion() { throw_no_cuda(); }
    // The word class declares Event in the enclosing namespace, as the type is defined only
    // further down.
    void waitEvent(const class Event&) { throw_no_cuda(); }
    void enqueueHostCallback(StreamCallback, void*) { throw_no_cuda(); }
    static Stream& Null() { throw_no_cuda(); }
    explicit operator bool() const { return false; }

private:
    Ptr<Impl> impl_;
};

class Event {
public:
    // The values are separate bits, but or-ing two of them gives an int: BLOCKING_SYNC |
    // DISABLE_TIMING is 3 and needs a cast back to CreateFlags.
    enum CreateFlags { DEFAULT = 0, BLOCKING_SYNC = 1, DISABLE_TIMING = 2, INTERPROCESS = 4 };
    class Impl;

    explicit Event(CreateFlags = DEFAULT) { throw_no_cuda(); }
    void record(Stream&) { throw_no_cuda(); }
    bool queryIfComplete() const { throw_no_cuda(); }
    void waitForCompletion() { throw_no_cuda(); }
    static float elapsedTime(const Event&, const Event&) { throw_no_cuda(); }

private:
    Ptr<Impl> impl_;
};

class BufferPool {
public:
    explicit BufferPool(Stream&) { throw_no_cuda(); }
    GpuMat getBuffer(int, int, int) { throw_no_cuda(); }
    GpuMat getBuffer(Size, int) { throw_no_cuda(); }

private:
    Ptr<GpuMat::Allocator> allocator_;
};

// These queries throw rather than answer false, so they can't serve as a probe for support.
class TargetArchs {
public:
    static bool builtWith(int) { throw_no_cuda(); }
    static bool hasPtx(int, int) { throw_no_cuda(); }
    static bool hasBin(int, int) { throw_no_cuda(); }
    static bool hasEqualOrLessPtx(int, int) { throw_no_cuda(); }
    static bool hasEqualOrGreaterPtx(int, int) { throw_no_cuda(); }
    static bool hasEqualOrGreaterBin(int, int) { throw_no_cuda(); }
};

class DeviceInfo {
    int id_;

public:
    // The id is kept unchecked: DeviceInfo(7) succeeds and deviceID() returns 7, although the
    // device count is 0. The other queries throw.
    explicit DeviceInfo(int id = 0) : id_(id) {}
    int deviceID() const { return id_; }
    void queryMemory(size_t&, size_t&) const { throw_no_cuda(); }

// Each use expands to one const member that throws. The type is a macro argument, so it can't
// contain a bare comma, as a template with two arguments would. The macro is undefined after the
// list to keep it from files that include this header.
#define KX_DEVICE_QUERY(type, name) \
    type name() const { throw_no_cuda(); }
    // clang-format off
    KX_DEVICE_QUERY(const char*, name)
    KX_DEVICE_QUERY(size_t, totalGlobalMem) KX_DEVICE_QUERY(size_t, sharedMemPerBlock)
    KX_DEVICE_QUERY(int, regsPerBlock) KX_DEVICE_QUERY(int, warpSize) KX_DEVICE_QUERY(size_t, memPitch)
    KX_DEVICE_QUERY(int, maxThreadsPerBlock) KX_DEVICE_QUERY(Vec3i, maxThreadsDim) KX_DEVICE_QUERY(Vec3i, maxGridSize)
    KX_DEVICE_QUERY(int, clockRate) KX_DEVICE_QUERY(size_t, totalConstMem)
    KX_DEVICE_QUERY(int, majorVersion) KX_DEVICE_QUERY(int, minorVersion)
    KX_DEVICE_QUERY(size_t, textureAlignment) KX_DEVICE_QUERY(size_t, texturePitchAlignment)
    KX_DEVICE_QUERY(int, multiProcessorCount) KX_DEVICE_QUERY(bool, kernelExecTimeoutEnabled)
    KX_DEVICE_QUERY(bool, integrated) KX_DEVICE_QUERY(bool, canMapHostMemory) KX_DEVICE_QUERY(int, computeMode)
    KX_DEVICE_QUERY(int, maxTexture1D) KX_DEVICE_QUERY(int, maxTexture1DMipmap) KX_DEVICE_QUERY(int, maxTexture1DLinear)
    KX_DEVICE_QUERY(Vec2i, maxTexture2D) KX_DEVICE_QUERY(Vec2i, maxTexture2DMipmap)
    KX_DEVICE_QUERY(Vec3i, maxTexture2DLinear) KX_DEVICE_QUERY(Vec2i, maxTexture2DGather)
    KX_DEVICE_QUERY(Vec3i, maxTexture3D) KX_DEVICE_QUERY(int, maxTextureCubemap)
    KX_DEVICE_QUERY(Vec2i, maxTexture1DLayered) KX_DEVICE_QUERY(Vec3i, maxTexture2DLayered)
    KX_DEVICE_QUERY(Vec2i, maxTextureCubemapLayered)
    KX_DEVICE_QUERY(int, maxSurface1D) KX_DEVICE_QUERY(Vec2i, maxSurface2D) KX_DEVICE_QUERY(Vec3i, maxSurface3D)
    KX_DEVICE_QUERY(Vec2i, maxSurface1DLayered) KX_DEVICE_QUERY(Vec3i, maxSurface2DLayered)
    KX_DEVICE_QUERY(int, maxSurfaceCubemap) KX_DEVICE_QUERY(Vec2i, maxSurfaceCubemapLayered)
    KX_DEVICE_QUERY(size_t, surfaceAlignment) KX_DEVICE_QUERY(bool, concurrentKernels) KX_DEVICE_QUERY(bool, ECCEnabled)
    KX_DEVICE_QUERY(int, pciBusID) KX_DEVICE_QUERY(int, pciDeviceID) KX_DEVICE_QUERY(int, pciDomainID)
    KX_DEVICE_QUERY(bool, tccDriver) KX_DEVICE_QUERY(int, asyncEngineCount) KX_DEVICE_QUERY(bool, unifiedAddressing)
    KX_DEVICE_QUERY(int, memoryClockRate) KX_DEVICE_QUERY(int, memoryBusWidth) KX_DEVICE_QUERY(int, l2CacheSize)
    KX_DEVICE_QUERY(int, maxThreadsPerMultiProcessor) KX_DEVICE_QUERY(bool, isCompatible)
    // clang-format on
#undef KX_DEVICE_QUERY
};

// Sizing of outputs, for any kind of array: a continuous one, and one that is at least as large as asked for.
KX_API void createContinuous(int rows, int cols, int type, OutputArray arr);
KX_API void ensureSizeIsEnough(int rows, int cols, int type, OutputArray arr);

inline int getCudaEnabledDeviceCount() { return 0; }
// Does nothing, whereas registerPageLocked() throws, so clean-up code may call it unconditionally.
inline void unregisterPageLocked(Mat&) {}
// Gives an empty string for every code, so the text can't tell one error from another.
inline std::string getNppErrorMessage(int) { return {}; }
inline std::string getCudaDriverApiErrorMessage(int) { return {}; }

inline GpuMat getInputMat(InputArray, Stream&) { throw_no_cuda(); }
inline GpuMat getOutputMat(OutputArray, int, int, int, Stream&) { throw_no_cuda(); }
inline void syncOutput(const GpuMat&, OutputArray, Stream&) { throw_no_cuda(); }
inline void registerPageLocked(Mat&) { throw_no_cuda(); }
inline void setDevice(int) { throw_no_cuda(); }
// Throws instead of returning some default id, unlike getCudaEnabledDeviceCount(), which is the
// call to make first.
inline int getDevice() { throw_no_cuda(); }
inline void resetDevice() { throw_no_cuda(); }
inline bool deviceSupports(int) { throw_no_cuda(); }
inline void printCudaDeviceInfo(int) { throw_no_cuda(); }
inline void printShortCudaDeviceInfo(int) { throw_no_cuda(); }
inline void setBufferPoolUsage(bool) { throw_no_cuda(); }
inline void setBufferPoolConfig(int, size_t, int) { throw_no_cuda(); }

}  // namespace kx::cuda
