// Rows and columns: sorted, and added up.
#include <algorithm>

#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(sorting) {
    const auto rows = [](auto type, const char* name) {
        using T = decltype(type);
        Mat m(100, 1920, DataType<T>::type), sorted;
        RNG rng(1);
        if (std::is_integral_v<T>)
            rng.fill(m, RNG::UNIFORM, double(std::numeric_limits<T>::min()), double(std::numeric_limits<T>::max()));
        else
            rng.fill(m, RNG::UNIFORM, -1, 1);
        measure(std::string("sort rows ") + name, copyOf(m), [&] { sort(m, sorted); });
        measure(std::string("sort rows, std::sort ") + name, copyOf(m), [&] {
            m.copyTo(sorted);
            for (int y = 0; y < m.rows; y++) std::sort(sorted.ptr<T>(y), sorted.ptr<T>(y) + m.cols);
        });
    };
    rows(uchar(), "8U");
    rows(short(), "16S");
    rows(int(), "32S");
    rows(float(), "32F");
}

BENCH(reduction) {
    const Mat gray(1080, 1920, KX_8U, Scalar(70)), real(1080, 1920, KX_32F, Scalar(70));
    Mat dst;
    measure("reduce 8U to a row", copyOf(gray), [&] { reduce(gray, dst, 0, KX_REDUCE_SUM, KX_32S); });
    measure("reduce 8U to a column", copyOf(gray), [&] { reduce(gray, dst, 1, KX_REDUCE_SUM, KX_32S); });
    measure("reduce 32F to a row", copyOf(real), [&] { reduce(real, dst, 0, KX_REDUCE_SUM); });
    measure("reduce 32F to a column", copyOf(real), [&] { reduce(real, dst, 1, KX_REDUCE_SUM); });
}
