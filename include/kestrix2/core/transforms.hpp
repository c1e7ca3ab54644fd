// Fourier and cosine transforms of arrays of 32F and 64F.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

enum DftFlags {
    DFT_INVERSE = 1,
    DFT_SCALED = 2,           // divide the result by the number of elements transformed together
    DFT_ROW_WISE = 4,         // every row by itself
    DFT_COMPLEX_OUTPUT = 16,  // forward, of real values: the whole spectrum, with two channels
    DFT_REAL_OUTPUT = 32,     // inverse, of a conjugate-symmetric spectrum: its real values, with one channel
    DFT_COMPLEX_INPUT = 64    // the source has to have two channels
};

// The discrete Fourier transform. Two channels are complex numbers. Real arrays have packed spectra of their own size
// and type: with N columns, columns 2k - 1 and 2k hold the real and the imaginary part of frequency k. Column 0 and,
// for an even N, the last one hold the real frequencies 0 and N / 2; they are packed downwards in the same way.
//
// `nonzeroRows`, if above 0, tells that the rows of `src` from there on are zero or, for an inverse transform to real
// values, that no more rows of the result are needed. Any size is allowed; products of 2, 3 and 5 are fast.
KX_API void dft(InputArray src, OutputArray dst, int flags = 0, int nonzeroRows = 0);
KX_API void idft(InputArray src, OutputArray dst, int flags = 0, int nonzeroRows = 0);

// Multiplies two spectra as `dft` gives them, packed or complex; with `conjB` by the conjugate of the second. Of the
// flags DFT_ROW_WISE counts.
KX_API void mulSpectrums(InputArray a, InputArray b, OutputArray dst, int flags = 0, bool conjB = false);

// The orthonormal cosine transform, of even sizes or 1. Of the flags DFT_INVERSE and DFT_ROW_WISE count.
KX_API void dct(InputArray src, OutputArray dst, int flags = 0);
KX_API void idct(InputArray src, OutputArray dst, int flags = 0);

// The next size from `size` on that is fast to transform; -1 if there is none.
KX_API int getOptimalDFTSize(int size);

}  // namespace kx
