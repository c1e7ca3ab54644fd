/*
 * Times separable filters, derivatives and small general kernels on constant images, since the
 * filters do the same arithmetic whatever the pixels hold. The results share one matrix, d, and
 * byte counts for derivatives add the wider output to the source.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/filtering.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(filters) {
    const Size size(1920, 1080);
    Mat d;
    // The 13 taps are symmetric around a zero centre and sum to 2 * 0.5 = 1, so brightness is
    // kept.
    const Mat gauss = Mat_<float>{{.005f, .018f, .05f, .1f, .15f, .177f, 0, .177f, .15f, .1f, .05f, .018f, .005f}};
    for (int type : {KX_8UC1, KX_8UC3, KX_32FC1}) {
        const Mat src(size, type, Scalar::all(7));
        const std::string name = typeToString(type);
        measure("sepFilter2D 13 taps " + name, copyOf(src), [&] { sepFilter2D(src, d, -1, gauss, gauss); });
    }
    const Mat src(size, KX_8U, Scalar(7)), small(64, 64, KX_8U, Scalar(7)), derivative(size, KX_16S);
    measure("Sobel x 8U to 16S", bytes(src, derivative), [&] { Sobel(src, d, KX_16S, 1, 0); });
    measure("Sobel y 8U to 16S", bytes(src, derivative), [&] { Sobel(src, d, KX_16S, 0, 1); });
    measure("Scharr 8U to 16S", bytes(src, derivative), [&] { Scharr(src, d, KX_16S, 1, 0); });
    // Three bytes a pixel: one read as 8U and two written as 16S.
    measure("Sobel x 8U to 16S, 64 x 64", 3 * bytes(small), [&] { Sobel(small, d, KX_16S, 1, 0); });
    measure("Laplacian 8U to 16S", bytes(src, derivative), [&] { Laplacian(src, d, KX_16S, 3); });
    // Never filled or read; it merely gives the size of a 32F result.
    const Mat floats(size, KX_32F);
    measure("Sobel x 8U to 32F", bytes(src, floats), [&] { Sobel(src, d, KX_32F, 1, 0); });
    for (int n : {3, 5}) {
        Mat kernel(n, n, KX_32F);
        randu(kernel, -1, 1);
        measure("filter2D 8U " + std::to_string(n) + " x " + std::to_string(n), copyOf(src),
                [&] { filter2D(src, d, -1, kernel); });
    }
}
