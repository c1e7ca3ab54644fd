// Fourier transforms beside a plain one of radix 2.
#include <cmath>
#include <complex>
#include <numbers>

#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/core/transforms.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

using Number = std::complex<float>;

// Transforms x in place: it first puts the elements in bit-reversed order, then merges blocks of
// doubling length. n must be a power of two, and turn must hold the roots exp(-2 pi i k / (n *
// turnStep)) for the indices used.
void plainTransform(Number* x, int n, const Number* turn, int turnStep) {
    // j counts along with i, but with its bits reversed, so the carry runs down from the top bit.
    // For n = 8 it takes 4, 2, 6, 1, 5, 3, 7.
    for (int i = 1, j = 0; i < n; i++) {
        int bit = n / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j ^= bit;
        // Swapping only when i < j exchanges each pair once; a second swap would undo the first.
        if (i < j) std::swap(x[i], x[j]);
    }
    for (int half = 1; half < n; half *= 2)
        for (int i = 0; i < n; i += 2 * half)
            for (int k = 0; k < half; k++) {
                // Shorter blocks take roots further apart: for n = 8, half = 2 and k = 1 the index
                // is 2, a quarter turn. a and b are copies, since both places are overwritten
                // below.
                const Number w = turn[k * (n / 2 / half) * turnStep], a = x[i + k], b = x[i + k + half];
                const Number t(b.real() * w.real() - b.imag() * w.imag(), b.real() * w.imag() + b.imag() * w.real());
                x[i + k] = a + t;
                x[i + k + half] = a - t;
            }
}

// Transforms each row and, if asked, each column after that. The column pass reuses the roots made
// for m.cols with a step of 1, so it needs a square array.
void plainTransform(Mat& m, bool columns) {
    std::vector<Number> turn(m.cols / 2), column(m.rows);
    for (int k = 0; k < m.cols / 2; k++) turn[k] = std::polar<float>(1, -2 * std::numbers::pi * k / m.cols);
    for (int y = 0; y < m.rows; y++) plainTransform(m.ptr<Number>(y), m.cols, turn.data(), 1);
    for (int x = 0; columns && x < m.cols; x++) {
        for (int y = 0; y < m.rows; y++) column[y] = m.ptr<Number>(y)[x];
        plainTransform(column.data(), m.rows, turn.data(), 1);
        for (int y = 0; y < m.rows; y++) m.ptr<Number>(y)[x] = column[y];
    }
}

}  // namespace

BENCH(transforms) {
    Mat d;
    for (int n : {1024, 1000}) {
        Mat real(n, n, KX_32F, Scalar(1)), complex(n, n, KX_32FC2, Scalar(1, 2)), work = complex.clone();
        const auto sized = [n](const char* name) { return name + (", " + std::to_string(n)); };
        // 1000 is no power of two, so the plain transform runs for 1024 only.
        if (n == 1024) measure("plain transform 32FC2, 1024", copyOf(complex), [&] { plainTransform(work, true); });
        measure(sized("dft 32FC2"), copyOf(complex), [&] { dft(complex, d); });
        measure(sized("dft 32F"), copyOf(real), [&] { dft(real, d); });
        measure(sized("idft 32F"), copyOf(real), [&] { idft(real, d); });
        measure(sized("dct 32F"), copyOf(real), [&] { dct(real, d); });
    }
    Mat rows(4096, 64, KX_32FC2, Scalar(1, 2)), line(1, 1024, KX_32FC2, Scalar(1, 2));
    Mat work = rows.clone(), spectrum(1024, 1024, KX_32F, Scalar(1));
    measure("plain transform 32FC2, rows of 64", copyOf(rows), [&] { plainTransform(work, false); });
    measure("dft 32FC2, rows of 64", copyOf(rows), [&] { dft(rows, d, DFT_ROW_WISE); });
    measure("plain transform 32FC2, one row of 1024", copyOf(line), [&] { plainTransform(line, false); });
    measure("dft 32FC2, one row of 1024", copyOf(line), [&] { dft(line, d); });
    measure("mulSpectrums 32F", bytes(spectrum, spectrum, spectrum), [&] { mulSpectrums(spectrum, spectrum, d); });
}
