/*
 * Times the overhead around pixels: copying, moving and viewing array headers, creating arrays,
 * appending rows and walking an iterator.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(headers) {
    const Mat m(640, 480, KX_8UC3);
    // The yardstick copies half of the bytes it is given, so twice the size sets each operation
    // beside a memcpy of one header.
    const size_t header = 2 * sizeof(Mat);
    measure("header: copy and release", header, [&] { Mat copy = m; });
    measure("header: copy, move and release", header, [&] {
        Mat copy = m;
        Mat moved = std::move(copy);
    });
    measure("header: view of a rectangle", header, [&] { Mat view = m(Rect(10, 10, 100, 100)); });
    measure("header: view of a row", header, [&] { Mat view = m.row(5); });
    measure("header: getMat", header, [&] { Mat same = _InputArray(m).getMat(); });
    Mat out(640, 480, KX_8UC3);
    measure("header: create a matching array", header, [&] { _OutputArray(out).create(m.size(), m.type()); });
    measure("header: create and release 8 x 8", header, [&] { Mat small(8, 8, KX_8U); });
    const Mat row(1, 64, KX_32F, Scalar());
    // Each push reads one row and writes one. The table starts empty in every call, so the cost of
    // growing it is included.
    measure("push_back, 1000 rows of 64", 1000 * bytes(row, row), [&] {
        Mat table;
        for (int y = 0; y < 1000; y++) table.push_back(row);
    });
}

BENCH(iteration) {
    const Mat_<uchar> m(480, 640, uchar(1));
    // Volatile, so that the compiler must compute the sum.
    volatile int result = 0;
    measure("iterator: sum 8U", bytes(m), [&] {
        int sum = 0;
        for (auto it = m.begin(); it != m.end(); ++it) sum += *it;
        result = sum;
    });
}
