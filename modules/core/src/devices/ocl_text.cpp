#include "kestrix2/core/ocl_text.hpp"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <iomanip>
#include <locale>
#include <span>
#include <sstream>

namespace kx::ocl {

namespace {

// Names of elements, by depth and by place of the channel count in this list.
constexpr int channelCounts[] = {1, 2, 3, 4, 8, 16};
using TypeNames = const char* const[KX_DEPTH_MAX][std::size(channelCounts)];

#define KX_VECTORS(name) \
    { name, name "2", name "3", name "4", name "8", name "16" }
constexpr TypeNames typeNames = {KX_VECTORS("uchar"), KX_VECTORS("char"),  KX_VECTORS("ushort"), KX_VECTORS("short"),
                                 KX_VECTORS("int"),   KX_VECTORS("float"), KX_VECTORS("double"), KX_VECTORS("half")};
constexpr TypeNames memopNames = {KX_VECTORS("uchar"), KX_VECTORS("char"), KX_VECTORS("ushort"), KX_VECTORS("short"),
                                  KX_VECTORS("int"),   KX_VECTORS("int"),  KX_VECTORS("ulong"),  KX_VECTORS("short")};
constexpr TypeNames vecopNames = {{"uchar", "short", "uchar3", "int", "int2", "int4"},
                                  {"char", "short", "char3", "int", "int2", "int4"},
                                  {"ushort", "int", "ushort3", "int2", "int4", "int8"},
                                  {"short", "int", "short3", "int2", "int4", "int8"},
                                  KX_VECTORS("int"),
                                  KX_VECTORS("int"),
                                  KX_VECTORS("ulong"),
                                  KX_VECTORS("short")};
#undef KX_VECTORS

const char* nameOf(int type, const TypeNames& names, const char* self) {
    const int* const result = std::find(std::begin(channelCounts), std::end(channelCounts), KX_MAT_CN(type));
    KX_CheckIn(self, result != std::end(channelCounts), "result");
    return names[KX_MAT_DEPTH(type)][result - channelCounts];
}

}  // namespace

const char* typeToStr(int type) { return nameOf(type, typeNames, __func__); }
const char* memopTypeToStr(int type) { return nameOf(type, memopNames, __func__); }
const char* vecopTypeToStr(int type) { return nameOf(type, vecopNames, __func__); }

const char* convertTypeStr(int sdepth, int ddepth, int cn, char* buf) {
    if (sdepth == ddepth) return "noconvert";
    const bool holdsAll = ddepth > KX_32S || (ddepth == KX_32S && sdepth < KX_32S) ||
                          (ddepth == KX_16S && sdepth < KX_16U) || (ddepth == KX_16U && sdepth == KX_8U);
    const char* const rounding = holdsAll || sdepth <= KX_32S ? "" : "_rte";
    const char* const saturation = holdsAll || (sdepth > KX_32S && ddepth == KX_32S) ? "" : "_sat";
    std::snprintf(buf, 25, "convert_%s%s%s", typeToStr(KX_MAKETYPE(ddepth, cn)), saturation, rounding);
    return buf;
}

void buildOptionsAddMatrixDescription(std::string& buildOptions, const std::string& name, InputArray array) {
    if (!buildOptions.empty()) buildOptions += ' ';
    const int type = array.type(), depth = KX_MAT_DEPTH(type);
    const char* const p = name.c_str();
    buildOptions +=
        format("-D %s_T=%s -D %s_T1=%s -D %s_CN=%d -D %s_TSIZE=%d -D %s_T1SIZE=%d -D %s_DEPTH=%d", p, typeToStr(type),
               p, typeToStr(depth), p, KX_MAT_CN(type), p, KX_ELEM_SIZE(type), p, KX_ELEM_SIZE1(type), p, depth);
}

std::string kernelToStr(InputArray _kernel, int ddepth, const char* name) {
    Mat kernel = _kernel.getMat();
    KX_Assert(!kernel.empty());
    kernel = kernel.reshape(1, 1);
    if (ddepth < 0) ddepth = kernel.depth();
    KX_Check(ddepth < KX_16F, "func != 0");
    if (ddepth != kernel.depth()) kernel.convertTo(kernel, ddepth);
    if (ddepth < KX_32S) kernel.convertTo(kernel, KX_32S);  // the same values, read in one way

    std::ostringstream text;
    text.imbue(std::locale::classic());  // kernel sources have decimal points in every country
    text << " -D " << (name ? name : "COEFF") << '=' << std::setprecision(10);
    for (int i = 0; i < kernel.cols; i++) {
        text << "DIG(";
        if (ddepth == KX_32F)
            text << std::showpoint << kernel.at<float>(i) << "f)";
        else if (ddepth == KX_64F)
            text << kernel.at<double>(i) << ')';
        else
            text << kernel.at<int>(i) << ')';
    }
    return text.str();
}

int checkOptimalVectorWidth(const int* vectorWidths, InputArray src1, InputArray src2, InputArray src3, InputArray src4,
                            InputArray src5, InputArray src6, InputArray src7, InputArray src8, InputArray src9,
                            OclVectorStrategy strategy) {
    KX_Assert(vectorWidths);
    const _InputArray* const arrays[] = {&src1, &src2, &src3, &src4, &src5, &src6, &src7, &src8, &src9};
    int best = INT_MAX;
    for (int i = 0; i < 9; i++) {
        const _InputArray& src = *arrays[i];
        if (src.empty()) continue;
        KX_Check(src.isMat() || src.isUMat(), format("src%d.isMat() || src%d.isUMat()", i + 1, i + 1));
        const int type = src.type();
        const int64 rowLength = int64(src.cols()) * KX_MAT_CN(type);
        int width = vectorWidths[KX_MAT_DEPTH(type)], bytes = width * KX_ELEM_SIZE1(type);
        if (width < 1 || rowLength < width || (strategy == OclVectorStrategy::SameType && type != src1.type()))
            return 1;
        while (width > 1 && (src.offset() % bytes || src.step() % bytes || rowLength % width)) {
            bytes /= 2;
            width /= 2;
        }
        best = std::min(best, width);
    }
    return best == INT_MAX ? 1 : best;
}

int predictOptimalVectorWidth(InputArray src1, InputArray src2, InputArray src3, InputArray src4, InputArray src5,
                              InputArray src6, InputArray src7, InputArray src8, InputArray src9,
                              OclVectorStrategy strategy) {
    static constexpr int none[KX_DEPTH_MAX] = {};  // without a device nobody prefers any
    return checkOptimalVectorWidth(none, src1, src2, src3, src4, src5, src6, src7, src8, src9, strategy);
}

int predictOptimalVectorWidthMax(InputArray src1, InputArray src2, InputArray src3, InputArray src4, InputArray src5,
                                 InputArray src6, InputArray src7, InputArray src8, InputArray src9) {
    return predictOptimalVectorWidth(src1, src2, src3, src4, src5, src6, src7, src8, src9, OclVectorStrategy::AnyType);
}

namespace {

// Names of error codes, from the first one down.
// clang-format off
constexpr const char* coreErrors[] = {
    "CL_SUCCESS", "CL_DEVICE_NOT_FOUND", "CL_DEVICE_NOT_AVAILABLE", "CL_COMPILER_NOT_AVAILABLE",
    "CL_MEM_OBJECT_ALLOCATION_FAILURE", "CL_OUT_OF_RESOURCES", "CL_OUT_OF_HOST_MEMORY",
    "CL_PROFILING_INFO_NOT_AVAILABLE", "CL_MEM_COPY_OVERLAP", "CL_IMAGE_FORMAT_MISMATCH",
    "CL_IMAGE_FORMAT_NOT_SUPPORTED", "CL_BUILD_PROGRAM_FAILURE", "CL_MAP_FAILURE",
    "CL_MISALIGNED_SUB_BUFFER_OFFSET", "CL_EXEC_STATUS_ERROR_FOR_EVENTS_IN_WAIT_LIST",
    "CL_COMPILE_PROGRAM_FAILURE", "CL_LINKER_NOT_AVAILABLE", "CL_LINK_PROGRAM_FAILURE",
    "CL_DEVICE_PARTITION_FAILED", "CL_KERNEL_ARG_INFO_NOT_AVAILABLE"};
constexpr const char* invalidArguments[] = {
    "CL_INVALID_VALUE", "CL_INVALID_DEVICE_TYPE", "CL_INVALID_PLATFORM", "CL_INVALID_DEVICE",
    "CL_INVALID_CONTEXT", "CL_INVALID_QUEUE_PROPERTIES", "CL_INVALID_COMMAND_QUEUE", "CL_INVALID_HOST_PTR",
    "CL_INVALID_MEM_OBJECT", "CL_INVALID_IMAGE_FORMAT_DESCRIPTOR", "CL_INVALID_IMAGE_SIZE", "CL_INVALID_SAMPLER",
    "CL_INVALID_BINARY", "CL_INVALID_BUILD_OPTIONS", "CL_INVALID_PROGRAM", "CL_INVALID_PROGRAM_EXECUTABLE",
    "CL_INVALID_KERNEL_NAME", "CL_INVALID_KERNEL_DEFINITION", "CL_INVALID_KERNEL", "CL_INVALID_ARG_INDEX",
    "CL_INVALID_ARG_VALUE", "CL_INVALID_ARG_SIZE", "CL_INVALID_KERNEL_ARGS", "CL_INVALID_WORK_DIMENSION",
    "CL_INVALID_WORK_GROUP_SIZE", "CL_INVALID_WORK_ITEM_SIZE", "CL_INVALID_GLOBAL_OFFSET",
    "CL_INVALID_EVENT_WAIT_LIST", "CL_INVALID_EVENT", "CL_INVALID_OPERATION", "CL_INVALID_GL_OBJECT",
    "CL_INVALID_BUFFER_SIZE", "CL_INVALID_MIP_LEVEL", "CL_INVALID_GLOBAL_WORK_SIZE", "CL_INVALID_PROPERTY",
    "CL_INVALID_IMAGE_DESCRIPTOR", "CL_INVALID_COMPILER_OPTIONS", "CL_INVALID_LINKER_OPTIONS",
    "CL_INVALID_DEVICE_PARTITION_COUNT", "CL_INVALID_PIPE_SIZE", "CL_INVALID_DEVICE_QUEUE"};
constexpr const char* extensionErrors[] = {
    "CL_INVALID_GL_SHAREGROUP_REFERENCE_KHR", "CL_PLATFORM_NOT_FOUND_KHR", "CL_INVALID_D3D10_DEVICE_KHR",
    "CL_INVALID_D3D10_RESOURCE_KHR", "CL_D3D10_RESOURCE_ALREADY_ACQUIRED_KHR",
    "CL_D3D10_RESOURCE_NOT_ACQUIRED_KHR"};
// clang-format on

constexpr struct {
    int first;
    std::span<const char* const> names;
} errorNames[] = {{0, coreErrors}, {-30, invalidArguments}, {-1000, extensionErrors}};

}  // namespace

const char* getOpenCLErrorString(int code) {
    for (const auto& [first, names] : errorNames) {
        const int64 i = int64(first) - code;
        if (0 <= i && i < std::ssize(names)) return names[i];
    }
    return "Unknown OpenCL error";
}

}  // namespace kx::ocl
