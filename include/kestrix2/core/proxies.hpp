// The argument types of every operation.
//
// `InputArray`, `OutputArray` and `InputOutputArray` accept an array, a device-side array, a small fixed matrix, a
// number, a vector of numbers, points or arrays, an expression, or nothing (`noArray()`). A proxy is three words built
// at the call; it owns nothing and lives no longer than the call.
//
// An output that is a view with a name, `Mat c = table.col(1)`, gets a buffer of its own where a result has another
// size or type, and the table stays as it is. `table.col(1)` itself refuses such a result or converts it, as does a
// `const Mat&`: functions of yours take their outputs as `Mat&` or `OutputArray`.
//
// A `std::vector` counts as a row, while `Mat(v)` is a column: a system of equations takes its right side as
// `solve(A, Mat(b), x)`.
#pragma once

#include <array>
#include <vector>

#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/umat.hpp"

#if defined _GLIBCXX_DEBUG && defined __GLIBCXX__  // other standard libraries don't know the macro
#error "Kestrix can't read the vectors of _GLIBCXX_DEBUG: compile with -D_GLIBCXX_ASSERTIONS instead"
#endif

namespace kx {

namespace cuda {
class GpuMat;
class HostMem;
}  // namespace cuda
namespace ogl {
class Buffer;
}

namespace detail {
template <class T, class = void>
struct Wrapped;
}

class KX_API _InputArray {
public:
    // The kind of the wrapped object, in bits 16 to 20 of the flags; the element type stands below it.
    static constexpr int KIND_SHIFT = 16;
    static constexpr int KIND_MASK = 31 << KIND_SHIFT;
    static constexpr int NO_ARRAY = 0 << KIND_SHIFT;
    static constexpr int MAT = 1 << KIND_SHIFT;
    static constexpr int MATX_VALUE = 2 << KIND_SHIFT;
    static constexpr int STD_VECTOR_VALUES = 3 << KIND_SHIFT;
    static constexpr int STD_VECTOR_VECTOR = 4 << KIND_SHIFT;
    static constexpr int STD_VECTOR_MAT = 5 << KIND_SHIFT;
    static constexpr int MAT_EXPR = 6 << KIND_SHIFT;
    static constexpr int OPENGL_BUFFER = 7 << KIND_SHIFT;
    static constexpr int CUDA_HOST_MEM = 8 << KIND_SHIFT;
    static constexpr int CUDA_GPU_MAT = 9 << KIND_SHIFT;
    static constexpr int UMAT = 10 << KIND_SHIFT;
    static constexpr int STD_VECTOR_UMAT = 11 << KIND_SHIFT;
    static constexpr int STD_VECTOR_BOOL = 12 << KIND_SHIFT;
    static constexpr int STD_VECTOR_CUDA_GPU_MAT = 13 << KIND_SHIFT;
    static constexpr int STD_ARRAY_VALUES = 14 << KIND_SHIFT;
    static constexpr int STD_ARRAY_MAT = 15 << KIND_SHIFT;
    static constexpr int FIXED_SHAPE = 1 << 30;
    static constexpr int FIXED_TYPE = INT_MIN;

    constexpr _InputArray() = default;
    _InputArray(const Mat& m) : _InputArray(MAT | READ_ACCESS, &m) {}
    _InputArray(const UMat& m) : _InputArray(UMAT | READ_ACCESS, &m) {}
    _InputArray(const double& v) : _InputArray(NUMBER | READ_ACCESS, &v, {1, 1}) {}
    template <class T, int = detail::Wrapped<T>::flags>
    _InputArray(const T& obj_)
        : _InputArray(detail::Wrapped<T>::flags | READ_ACCESS, &obj_, detail::Wrapped<T>::size) {}
    template <class T, int = DataType<T>::type>
    _InputArray(const T* values, int n)
        : _InputArray(MATX_VALUE | FIXED_SHAPE | FIXED_TYPE | DataType<T>::type | READ_ACCESS, values, {n, 1}) {}

    // The header of the whole object (i < 0) or of element i. It shares or borrows the elements wherever it can.
    Mat getMat(int i = -1) const { return i < 0 && kind() == MAT ? *static_cast<const Mat*>(obj) : getMat_(i); }
    Mat getMat_(int i = -1) const;
    UMat getUMat(int i = -1) const;
    void getMatVector(std::vector<Mat>& mats) const;
    void getUMatVector(std::vector<UMat>& umats) const;

    int kind() const { return flags & KIND_MASK; }
    bool isMat() const { return kind() == MAT; }
    bool isUMat() const { return kind() == UMAT; }
    int getFlags() const { return flags; }
    void* getObj() const { return obj; }
    Size getSz() const { return sz; }

    Size size(int i = -1) const;
    int rows(int i = -1) const { return size(i).height; }
    int cols(int i = -1) const { return size(i).width; }
    int type(int i = -1) const;
    int depth(int i = -1) const { return KX_MAT_DEPTH(type(i)); }
    int channels(int i = -1) const { return KX_MAT_CN(type(i)); }
    int sizend(int* sizes, int i = -1) const;
    bool sameSize(const _InputArray& other) const;
    int dims(int i = -1) const;
    size_t total(int i = -1) const;
    bool empty() const;
    bool isContinuous(int i = -1) const;
    bool isSubmatrix(int i = -1) const;
    size_t offset(int i = -1) const;
    size_t step(int i = -1) const;

    void copyTo(const _OutputArray& dst) const;
    void copyTo(const _OutputArray& dst, const _InputArray& mask) const;

protected:
    static constexpr int NUMBER = MATX_VALUE | FIXED_SHAPE | FIXED_TYPE | KX_64F;

    constexpr explicit _InputArray(AccessFlag access) : flags(access) {}
    _InputArray(int flags_, const void* obj_, Size sz_ = {}) : flags(flags_), obj(const_cast<void*>(obj_)), sz(sz_) {}

    int flags = 0;
    void* obj = nullptr;
    Size sz;
};

class KX_API _OutputArray : public _InputArray {
public:
    enum DepthMask {
        DEPTH_MASK_NONE = 0,
        DEPTH_MASK_8U = 1 << KX_8U,
        DEPTH_MASK_8S = 1 << KX_8S,
        DEPTH_MASK_16U = 1 << KX_16U,
        DEPTH_MASK_16S = 1 << KX_16S,
        DEPTH_MASK_32S = 1 << KX_32S,
        DEPTH_MASK_32F = 1 << KX_32F,
        DEPTH_MASK_64F = 1 << KX_64F,
        DEPTH_MASK_16F = 1 << KX_16F,
        DEPTH_MASK_ALL = (DEPTH_MASK_64F << 1) - 1,
        DEPTH_MASK_FLT = DEPTH_MASK_32F | DEPTH_MASK_64F
    };

    constexpr _OutputArray() = default;
    _OutputArray(Mat& m) : _OutputArray(WRITE_ACCESS, MAT, m) {}
    _OutputArray(const Mat& m) : _OutputArray(WRITE_ACCESS, MAT | FIXED, m) {}
    _OutputArray(UMat& m) : _OutputArray(WRITE_ACCESS, UMAT, m) {}
    _OutputArray(const UMat& m) : _OutputArray(WRITE_ACCESS, UMAT | FIXED, m) {}
    template <class T, int = detail::Wrapped<T>::flags>
    _OutputArray(T& obj_) : _OutputArray(WRITE_ACCESS, detail::Wrapped<T>::flags, obj_, detail::Wrapped<T>::size) {}
    template <class T, int = detail::Wrapped<T>::flags>
    _OutputArray(const T& obj_)
        : _OutputArray(WRITE_ACCESS, detail::Wrapped<T>::flags | FIXED, obj_, detail::Wrapped<T>::size) {}

    bool fixedSize() const { return flags & FIXED_SHAPE; }
    bool fixedType() const { return flags & FIXED_TYPE; }
    bool needed() const { return kind() != NO_ARRAY; }

    // Makes the wrapped object an array of this shape and type, keeping a buffer that fits.
    void create(Size sz, int type, int i = -1, bool allowTransposed = false,
                DepthMask fixedDepthMask = DEPTH_MASK_NONE) const;
    void create(int rows, int cols, int type, int i = -1, bool allowTransposed = false,
                DepthMask fixedDepthMask = DEPTH_MASK_NONE) const;
    void create(int dims, const int* sizes, int type, int i = -1, bool allowTransposed = false,
                DepthMask fixedDepthMask = DEPTH_MASK_NONE) const;
    void createSameSize(const _InputArray& source, int type) const;
    void release() const;
    void clear() const;

    Mat& getMatRef(int i = -1) const;
    UMat& getUMatRef(int i = -1) const;
    cuda::GpuMat& getGpuMatRef() const;
    std::vector<cuda::GpuMat>& getGpuMatVecRef() const;
    ogl::Buffer& getOGlBufferRef() const;
    cuda::HostMem& getHostMemRef() const;

    void setTo(const _InputArray& value) const;
    void setTo(const _InputArray& value, const _InputArray& mask) const;
    void assign(const Mat& m) const;
    void assign(const UMat& m) const;
    void assign(const std::vector<Mat>& v) const;
    void assign(const std::vector<UMat>& v) const;

protected:
    static constexpr int FIXED = FIXED_SHAPE | FIXED_TYPE;

    constexpr explicit _OutputArray(AccessFlag access) : _InputArray(access) {}
    template <class T>
    _OutputArray(AccessFlag access, int flags_, const T& obj_, Size sz_ = {})
        : _InputArray(flags_ | access, &obj_, sz_) {}
};

class KX_API _InputOutputArray : public _OutputArray {
    static constexpr AccessFlag ACCESS = READ_ACCESS | WRITE_ACCESS;

public:
    constexpr _InputOutputArray() : _OutputArray(ACCESS) {}
    _InputOutputArray(Mat& m) : _OutputArray(ACCESS, MAT, m) {}
    _InputOutputArray(const Mat& m) : _OutputArray(ACCESS, MAT | FIXED, m) {}
    _InputOutputArray(UMat& m) : _OutputArray(ACCESS, UMAT, m) {}
    _InputOutputArray(const UMat& m) : _OutputArray(ACCESS, UMAT | FIXED, m) {}
    _InputOutputArray(const std::vector<bool>&) = delete;  // its bits are read through a copy, so nothing would change
    _InputOutputArray(std::vector<bool>&) = delete;
    template <class T, int = detail::Wrapped<T>::flags>
    _InputOutputArray(T& obj_) : _OutputArray(ACCESS, detail::Wrapped<T>::flags, obj_, detail::Wrapped<T>::size) {}
    template <class T, int = detail::Wrapped<T>::flags>
    _InputOutputArray(const T& obj_)
        : _OutputArray(ACCESS, detail::Wrapped<T>::flags | FIXED, obj_, detail::Wrapped<T>::size) {}
};

namespace detail {

// Wrapped<T>: the proxy flags of a T, and its shape where it is a plain block of elements.
template <int Flags, int Cols = 0, int Rows = 0>
struct Wrap {
    static constexpr int flags = Flags;
    static constexpr Size size{Cols, Rows};
};

using Proxy = _InputArray;
constexpr int FixedType = Proxy::FIXED_TYPE, FixedBlock = Proxy::FIXED_TYPE | Proxy::FIXED_SHAPE;

template <class T>
struct Wrapped<Mat_<T>> : Wrap<Proxy::MAT | FixedType | DataType<T>::type> {};
template <>
struct Wrapped<MatExpr> : Wrap<Proxy::MAT_EXPR | FixedBlock> {};

template <class T, int m, int n>
struct Wrapped<Matx<T, m, n>, std::void_t<decltype(DataType<T>::type)>>
    : Wrap<Proxy::MATX_VALUE | FixedBlock | DataType<T>::type, n, m> {};
template <class T, int n>
struct Wrapped<Vec<T, n>, std::void_t<decltype(DataType<T>::type)>> : Wrapped<Matx<T, n, 1>> {};
template <class T>
struct Wrapped<Scalar_<T>, std::void_t<decltype(DataType<T>::type)>> : Wrapped<Matx<T, 4, 1>> {};

template <class T>
struct Wrapped<std::vector<T>, std::void_t<decltype(DataType<T>::type)>>
    : Wrap<Proxy::STD_VECTOR_VALUES | FixedType | DataType<T>::type> {};
template <class T>
struct Wrapped<std::vector<std::vector<T>>, std::void_t<decltype(DataType<T>::type)>>
    : Wrap<Proxy::STD_VECTOR_VECTOR | FixedType | DataType<T>::type> {};
template <>
struct Wrapped<std::vector<bool>> : Wrap<Proxy::STD_VECTOR_BOOL | FixedType | KX_8U> {};
template <>
struct Wrapped<std::vector<Mat>> : Wrap<Proxy::STD_VECTOR_MAT> {};
template <class T>
struct Wrapped<std::vector<Mat_<T>>> : Wrap<Proxy::STD_VECTOR_MAT | FixedType | DataType<T>::type> {};
template <>
struct Wrapped<std::vector<UMat>> : Wrap<Proxy::STD_VECTOR_UMAT> {};

template <class T, size_t n>
struct Wrapped<std::array<T, n>, std::void_t<decltype(DataType<T>::type)>>
    : Wrap<Proxy::STD_ARRAY_VALUES | FixedBlock | DataType<T>::type, n, 1> {};
template <size_t n>
struct Wrapped<std::array<Mat, n>> : Wrap<Proxy::STD_ARRAY_MAT, 1, n> {};

template <>
struct Wrapped<cuda::GpuMat> : Wrap<Proxy::CUDA_GPU_MAT> {};
template <>
struct Wrapped<std::vector<cuda::GpuMat>> : Wrap<Proxy::STD_VECTOR_CUDA_GPU_MAT> {};
template <>
struct Wrapped<cuda::HostMem> : Wrap<Proxy::CUDA_HOST_MEM> {};
template <>
struct Wrapped<ogl::Buffer> : Wrap<Proxy::OPENGL_BUFFER> {};

}  // namespace detail
}  // namespace kx
