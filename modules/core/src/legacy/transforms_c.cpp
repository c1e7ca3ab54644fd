// Fourier and cosine transforms for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/core_c.h"
#include "kestrix2/core/transforms.hpp"

using namespace kx;

int kxGetOptimalDFTSize(int size) { return getOptimalDFTSize(size); }

void kxDFT(const KxArr* srcarr, KxArr* dstarr, int flags, int nonzeroRows) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Only the sizes have to agree. The types may differ, and that difference selects the kind of
    // output below.
    KX_Assert(src.size == dst.size);
    // Other bits are dropped first, so the output flags can come only from the types: one channel
    // into two asks for complex output, two into one for real output.
    flags &= DFT_INVERSE | DFT_SCALED | DFT_ROW_WISE;
    if (src.type() != dst.type()) flags |= dst.channels() == 2 ? DFT_COMPLEX_OUTPUT : DFT_REAL_OUTPUT;
    dft(src, dst, flags, nonzeroRows);
    // Results that ended up in other memory would be lost to the caller, so this is an error.
    KX_Check(dst.arrived(), "dst.data == dst0.data");
}

void kxMulSpectrums(const KxArr* srcAarr, const KxArr* srcBarr, KxArr* dstarr, int flags) {
    const Mat srcA = operand(srcAarr), srcB = operand(srcBarr);
    ResultMat dst(dstarr);
    KX_Assert(srcA.size == dst.size && srcA.type() == dst.type());
    mulSpectrums(srcA, srcB, dst, flags & DFT_ROW_WISE, flags & 8);
}

void kxDCT(const KxArr* srcarr, KxArr* dstarr, int flags) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Unlike in kxDFT(), the types must match too, as no flag is derived from them.
    KX_Assert(src.size == dst.size && src.type() == dst.type());
    dct(src, dst, flags & (DFT_INVERSE | DFT_ROW_WISE));
}
