#include "core/src/copying/scalars.hpp"

#include "core/src/copying/copy.hpp"

namespace kx {

// One number for all channels, or one a channel; a 64F column of four serves up to four channels. Beside a small fixed
// matrix only another one can be a scalar.
static bool isScalarShape(Size sz, int type, int atype, int sckind, int akind) {
    if (akind == _InputArray::MATX_VALUE && sckind != _InputArray::MATX_VALUE) return false;
    const int cn = KX_MAT_CN(atype);
    return sz == Size(1, 1) || sz == Size(1, cn) || sz == Size(cn, 1) ||
           (sz == Size(1, 4) && type == KX_64F && cn <= 4);
}

bool checkScalar(InputArray sc, int atype, int sckind, int akind) {
    return sc.dims() <= 2 && sc.isContinuous() && isScalarShape(sc.size(), sc.type(), atype, sckind, akind);
}

bool checkScalar(const Mat& sc, int atype, int sckind, int akind) {
    return sc.dims <= 2 && sc.isContinuous() && isScalarShape(sc.size(), sc.type(), atype, sckind, akind);
}

void convertAndUnrollScalar(const Mat& sc, int buftype, uchar* scbuf, size_t blocksize) {
    const int scn = static_cast<int>(sc.total()), cn = KX_MAT_CN(buftype);
    const size_t esz1 = KX_ELEM_SIZE1(buftype), esz = cn * esz1;
    getConvertFunc(sc.depth(), buftype)(sc.data, 0, nullptr, 0, scbuf, 0, std::min(cn, scn), 1, nullptr);
    if (scn < cn) {
        KX_Assert(scn == 1);
        repeatBytes(scbuf, esz1, esz);
    }
    repeatBytes(scbuf, esz, blocksize * esz);
}

}  // namespace kx
