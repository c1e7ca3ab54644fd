// The matrix operations that are members of the device-side array.
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/umat.hpp"

namespace kx {

UMat UMat::t() const {
    UMat result;
    transpose(*this, result);
    return result;
}

UMat UMat::inv(int method) const {
    UMat result;
    invert(*this, result, method);
    return result;
}

// The sum is taken on the host, through a Mat mapped for reading. Size and type are checked before
// that mapping.
double UMat::dot(InputArray m) const {
    KX_Assert(m.sameSize(*this) && m.type() == type());
    return getMat(READ_ACCESS).dot(m);
}

UMat UMat::mul(InputArray m, double scale) const {
    UMat result;
    multiply(*this, m, result, scale);
    return result;
}

UMat UMat::eye(int rows_, int cols_, int type_) {
    UMat m(rows_, cols_, type_);
    setIdentity(m);
    return m;
}
// Size names the width first, the other overload takes rows first: Size(3, 2) gives 2 rows of 3
// columns.
UMat UMat::eye(Size size_, int type_) { return eye(size_.height, size_.width, type_); }

}  // namespace kx
