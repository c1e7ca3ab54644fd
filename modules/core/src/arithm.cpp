// Element-wise arithmetic on whole arrays.
#include <cstring>

#include "blocks.hpp"

namespace kx {

// Accepts one number, a row or column with one number per channel, or a column of four doubles
// beside up to 4 channels.
bool checkScalar(InputArray sc, int atype, int sckind, int akind) {
    if (sc.dims() > 2 || !sc.isContinuous()) return false;
    const Size sz = sc.size();
    if (sz.width != 1 && sz.height != 1) return false;
    if (akind == _InputArray::MATX_VALUE && sckind != _InputArray::MATX_VALUE) return false;
    const int cn = KX_MAT_CN(atype);
    return sz == Size(1, 1) || sz == Size(1, cn) || sz == Size(cn, 1) ||
           (sz == Size(1, 4) && sc.type() == KX_64F && cn <= 4);
}

// Repeats the first `period` bytes up to `size` bytes.
static void repeat(uchar* p, size_t period, size_t size) {
    // The filled part doubles with each copy and never overlaps its target: period 3 and size 16
    // copy 3, 6 and 4 bytes.
    for (size_t n = period; n < size; n += n) std::memcpy(p + n, p, std::min(n, size - n));
}

// Fills scbuf, which needs room for blocksize elements of buftype. Numbers beyond its channels are
// dropped, and a single one serves all channels.
void convertAndUnrollScalar(const Mat& sc, int buftype, uchar* scbuf, size_t blocksize) {
    const int scn = static_cast<int>(sc.total()), cn = KX_MAT_CN(buftype);
    const size_t esz1 = KX_ELEM_SIZE1(buftype), esz = cn * esz1;
    getConvertFunc(sc.depth(), buftype)(sc.data, 0, nullptr, 0, scbuf, 0, std::min(cn, scn), 1, nullptr);
    if (scn < cn) {
        KX_Assert(scn == 1);
        repeat(scbuf, esz1, esz);
    }
    repeat(scbuf, esz, blocksize * esz);
}

}  // namespace kx
