// Platforms, devices, queues, programs and kernels of a back end that is not there.
#include "kestrix2/core/ocl.hpp"

#include "core/src/system/core_tls.hpp"
#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/configuration.hpp"

namespace kx::ocl {

namespace {
constexpr char NoPlatform[] = "no OpenCL platform available!";
constexpr char NoRuntime[] = "OpenCL runtime not found!";
constexpr char NoSupport[] = "Kestrix build without OpenCL support";
}  // namespace

bool useOpenCL() {
    int& mode = getCoreTlsData().get()->openclMode;
    if (mode < 0) mode = haveOpenCL();
    return mode > 0;
}

void setUseOpenCL(bool flag) {
    if (!flag) getCoreTlsData().get()->openclMode = 0;
}

bool internal::isOpenCLForced() {
    struct Forced {
        const bool value = lastingSetting(utils::getConfigurationParameterBool, "KESTRIX_OPENCL_FORCE", false);
    };
    return lazySingleton<Forced>().value;
}

bool internal::isPerformanceCheckBypassed() {
    struct Bypassed {
        const bool value =
            lastingSetting(utils::getConfigurationParameterBool, "KESTRIX_OPENCL_PERF_CHECK_BYPASS", false);
    };
    return lazySingleton<Bypassed>().value;
}

const Device& Device::getDefault() {
    static const Device none;
    return none;
}

Platform& Platform::getDefault() {
    static Platform none;
    return none;
}

void PlatformInfo::getDevice(Device&, int) const {
    KX_Error(Error::AssertionFailed, "p && d < (int)p->devices.size()");
}

Context& Context::getDefault(bool) {
    static Context none;
    return none;
}

void Context::setUseSVM(bool enabled) { KX_Assert(!enabled); }

void attachContext(const std::string&, void*, void*, void*) { KX_Error(Error::OpenCLApiCall, NoPlatform); }
void initializeContextFromHandle(Context&, void*, void*, void*) { KX_Error(Error::OpenCLApiCall, NoPlatform); }

bool Queue::create(const Context&, const Device&) {
    p = Handle(new Impl);
    p->profilingQueue.p = Handle(new Impl);
    return false;
}

Queue& Queue::getDefault() { return getCoreTlsData().get()->defaultQueue; }

const Queue& Queue::getProfilingQueue() const {
    KX_Assert(p);
    return p->profilingQueue.p ? p->profilingQueue : *this;
}

bool Program::create(const ProgramSource&, const std::string&, std::string&) {
    KX_Error(Error::OpenCLApiCall, NoSupport);
}
void* Program::ptr() const { KX_Error(Error::OpenCLApiCall, NoSupport); }
void Program::getBinary(std::vector<char>& binary) const {
    binary.clear();
    KX_Error(Error::OpenCLApiCall, NoSupport);
}
std::string Program::getPrefix() const { return getPrefix({}); }
std::string Program::getPrefix(const std::string&) { KX_Error(Error::OpenCLApiCall, NoSupport); }

const ProgramSource& Program::source() const { KX_Error(Error::NotImplemented, "Removed API"); }
bool Program::read(const std::string&, const std::string&) { KX_Error(Error::NotImplemented, "Removed API"); }
bool Program::write(std::string&) const { KX_Error(Error::NotImplemented, "Removed API"); }

Image2D::Image2D(const UMat&, bool, bool) { KX_RequireIn("init", haveOpenCL(), Error::OpenCLApiCall, NoRuntime); }
bool Image2D::isFormatSupported(int, int, bool) { KX_Error(Error::OpenCLApiCall, NoRuntime); }

KernelArg::KernelArg(int flags_, UMat* m_, int widthScale_, int inverseWidthScale_, const void* data_, size_t dataSize_)
    : flags(flags_),
      m(m_),
      data(data_),
      dataSize(dataSize_),
      widthScale(widthScale_),
      inverseWidthScale(inverseWidthScale_) {
    KX_Check(flags == LOCAL || flags == CONSTANT || m, "_flags == LOCAL || _flags == CONSTANT || _m != NULL");
}

KernelArg KernelArg::Constant(const Mat& m) {
    KX_Assert(m.isContinuous());
    return KernelArg(CONSTANT, nullptr, 0, 0, m.data, m.total() * m.elemSize());
}

int64 Kernel::runProfiling(int, size_t*, size_t*, const Queue&) {
    KX_Error(Error::AssertionFailed, "p && p->handle && !p->isInProgress");
}

}  // namespace kx::ocl
