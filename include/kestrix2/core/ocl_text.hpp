// Texts for writing OpenCL kernels that fit given arrays. They need no device.
#pragma once

#include <string>

#include "kestrix2/core/proxies.hpp"

namespace kx::ocl {

// The name of an element type in kernel sources: of its own ("uchar3"), of one that moves the same bytes, and of one
// for work on whole elements. For 1, 2, 3, 4, 8 and 16 channels.
KX_API const char* typeToStr(int type);
KX_API const char* memopTypeToStr(int type);
KX_API const char* vecopTypeToStr(int type);

// The name of the function that converts between two depths, written into `buf`, which has room for 25 characters; or
// "noconvert".
KX_API const char* convertTypeStr(int sdepth, int ddepth, int cn, char* buf);

// Appends macros that describe the array, their names starting with `name`.
KX_API void buildOptionsAddMatrixDescription(std::string& buildOptions, const std::string& name, InputArray array);

// A macro with the coefficients of a filter, each as DIG(value).
KX_API std::string kernelToStr(InputArray kernel, int ddepth = -1, const char* name = nullptr);

enum class OclVectorStrategy {
    SameType,  // 1 unless all arrays have the type of the first
    AnyType
};

// How many elements a kernel can read and write at once, given what the device prefers for each depth and how the rows
// of the arrays lie. Empty arrays don't count.
KX_API int checkOptimalVectorWidth(const int* vectorWidths, InputArray src1, InputArray src2 = noArray(),
                                   InputArray src3 = noArray(), InputArray src4 = noArray(),
                                   InputArray src5 = noArray(), InputArray src6 = noArray(),
                                   InputArray src7 = noArray(), InputArray src8 = noArray(),
                                   InputArray src9 = noArray(),
                                   OclVectorStrategy strategy = OclVectorStrategy::SameType);
KX_API int predictOptimalVectorWidth(InputArray src1, InputArray src2 = noArray(), InputArray src3 = noArray(),
                                     InputArray src4 = noArray(), InputArray src5 = noArray(),
                                     InputArray src6 = noArray(), InputArray src7 = noArray(),
                                     InputArray src8 = noArray(), InputArray src9 = noArray(),
                                     OclVectorStrategy strategy = OclVectorStrategy::SameType);
KX_API int predictOptimalVectorWidthMax(InputArray src1, InputArray src2 = noArray(), InputArray src3 = noArray(),
                                        InputArray src4 = noArray(), InputArray src5 = noArray(),
                                        InputArray src6 = noArray(), InputArray src7 = noArray(),
                                        InputArray src8 = noArray(), InputArray src9 = noArray());

KX_API const char* getOpenCLErrorString(int code);  // the name of an error code of OpenCL

}  // namespace kx::ocl
