// Joining matrices, their diagonals and triangles.
#include "kestrix2/core/matrix_operations.hpp"

#include <algorithm>
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

// A view of no rows has no columns either.
bool isNothing(const Mat& m) { return m.dims <= 2 && m.size() == Size(); }

// Joins arrays along dimension `dim`, in which their sizes may differ. Those of 0 x 0 fit all others.
void concat(std::vector<Mat> src, OutputArray dst, int dim, const char* self, const char* mismatch) {
    // An empty list leaves the destination released, not with its old contents.
    if (src.empty()) return dst.release();
    // The search stops before the last array, so `first` exists even when all are 0 x 0: the last
    // one then stands in. Otherwise the first array that is not 0 x 0 sets the type and the common
    // size for the rest.
    const Mat& first = *std::find_if_not(src.begin(), src.end() - 1, isNothing);
    // When every array is 0 x 0, a destination of fixed type keeps its own type, and the loop
    // below lets the inputs pass whatever theirs is.
    const int type = isNothing(first) && dst.fixedType() ? dst.type() : first.type();
    int64 total = 0;
    std::vector<Mat*> inputs;
    for (Mat& m : src) {
        // `1 - dim` is the dimension that must agree: rows (0) when columns are joined, columns
        // (1) when rows are. The test of `dims` comes first because only these two sizes are
        // compared.
        KX_CheckIn(self, isNothing(m) || (m.dims <= 2 && m.size[1 - dim] == first.size[1 - dim] && m.type() == type),
                   mismatch);
        total += m.size[dim];
        inputs.push_back(&m);
    }
    // The sum is kept in 64 bits so that a total too large for int is caught here, before the cast
    // below cuts it. Joining 2 x 3 and 2 x 4 along dimension 1 gives 7, so `sizes` becomes {2, 7}.
    KX_AssertIn(self, total <= INT_MAX);
    int sizes[] = {first.rows, first.cols};
    sizes[dim] = static_cast<int>(total);
    const Mat joined = createOutput(dst, sizes[0], sizes[1], type, inputs);
    int start = 0;
    for (const Mat& m : src) {
        if (m.empty()) continue;
        const Range part(start, start + m.size[dim]);
        m.copyTo(dim == 0 ? joined.rowRange(part) : joined.colRange(part));
        start = part.end;
    }
}

void concatColumns(std::vector<Mat> src, OutputArray dst) {
    concat(std::move(src), dst, 1, "hconcat",
           "src[i].dims <= 2 && src[i].rows == src[0].rows && src[i].type() == src[0].type()");
}
void concatRows(std::vector<Mat> src, OutputArray dst) {
    concat(std::move(src), dst, 0, "vconcat",
           "src[i].dims <= 2 && src[i].cols == src[0].cols && src[i].type() == src[0].type()");
}

// A null pointer gives an empty list whatever `nsrc` says, which makes `concat` release the
// destination.
std::vector<Mat> listOf(const Mat* src, size_t nsrc) {
    return src ? std::vector<Mat>(src, src + nsrc) : std::vector<Mat>();
}
std::vector<Mat> listOf(InputArrayOfArrays src) {
    std::vector<Mat> list;
    src.getMatVector(list);
    return list;
}

}  // namespace

void hconcat(const Mat* src, size_t nsrc, OutputArray dst) { concatColumns(listOf(src, nsrc), dst); }
void hconcat(InputArray src1, InputArray src2, OutputArray dst) { concatColumns({src1.getMat(), src2.getMat()}, dst); }
void hconcat(InputArrayOfArrays src, OutputArray dst) { concatColumns(listOf(src), dst); }
void vconcat(const Mat* src, size_t nsrc, OutputArray dst) { concatRows(listOf(src, nsrc), dst); }
void vconcat(InputArray src1, InputArray src2, OutputArray dst) { concatRows({src1.getMat(), src2.getMat()}, dst); }
void vconcat(InputArrayOfArrays src, OutputArray dst) { concatRows(listOf(src), dst); }

void setIdentity(InputOutputArray _m, const Scalar& s) {
    KX_Assert(_m.dims() <= 2);
    Mat m = _m.getMat();
    Mat(1, 1, m.type()) = s;  // refuses what cannot be set before anything is
    // Everything is cleared before the diagonal is written; the other way round would wipe it.
    // `diag` is a view into `m`, so the assignment to it lands in the caller's array.
    m = Scalar();
    m.diag() = s;
}

Scalar trace(InputArray _m) {
    const Mat m = _m.getMat();
    KX_Assert(m.dims <= 2);
    return sum(m.diag());
}

// Large matrices are split into quarters: one off-diagonal quarter is transposed onto the other,
// and the two on the diagonal are completed by recursion until they have 64 rows or fewer.
void completeSymm(InputOutputArray _m, bool lowerToUpper) {
    const Mat m = _m.getMat();
    KX_Assert(m.dims <= 2 && m.rows == m.cols);
    const size_t esz = m.elemSize();
    if (m.rows > 64 && (32 % esz == 0 || 24 % esz == 0)) {  // elements that `transpose` takes
        // With 101 rows the parts have 50 and 51, so `upper` is 50 x 51 and `lower` 51 x 50. Their
        // shapes match when transposed, and they share no elements.
        const Range first(0, m.rows / 2), second(m.rows / 2, m.rows);
        const Mat upper = m(first, second), lower = m(second, first);
        lowerToUpper ? transpose(lower, upper) : transpose(upper, lower);
        completeSymm(m(first, first), lowerToUpper);
        completeSymm(m(second, second), lowerToUpper);
        return;
    }
    // `j < i` visits each pair across the diagonal once and leaves the diagonal itself as it is.
    for (int i = 0; i < m.rows; i++)
        for (int j = 0; j < i; j++) {
            uchar *const below = m.data + i * m.step[0] + j * esz, *const above = m.data + j * m.step[0] + i * esz;
            lowerToUpper ? std::memcpy(above, below, esz) : std::memcpy(below, above, esz);
        }
}

namespace {

template <class T>
void cross(const Mat& a, const Mat& b, Mat& result) {
    // A column steps from row to row, which may have gaps between them; a row has its three
    // numbers side by side, as columns or as channels.
    const auto at = [](const Mat& m, int k) { return m.ptr<T>()[m.rows == 3 ? k * m.step1() : k]; };
    for (int k = 0; k < 3; k++) {
        // The indices run in a cycle: for k = 0 they are 1 and 2, giving a1 * b2 - a2 * b1; for k
        // = 1 they are 2 and 0.
        const int i = (k + 1) % 3, j = (k + 2) % 3;
        result.ptr<T>()[k] = at(a, i) * at(b, j) - at(a, j) * at(b, i);
    }
}

}  // namespace

Mat Mat::cross(InputArray _m) const {
    const Mat m = _m.getMat();
    const int tp = type();
    KX_Check(dims <= 2 && m.dims <= 2 && size() == m.size() && tp == m.type() &&
                 ((rows == 3 && cols == 1) || (cols * channels() == 3 && rows == 1)),
             "dims <= 2 && m.dims <= 2 && size() == m.size() && tp == m.type() && "
             "((rows == 3 && cols == 1) || (cols*channels() == 3 && rows == 1))");
    // A 3 x 1 array of several channels passes the check above but is refused here, as the kernel
    // reads one number per row.
    KX_Assert((depth() == KX_32F || depth() == KX_64F) && (rows == 1 || channels() == 1));
    Mat result(rows, cols, tp);
    (depth() == KX_32F ? kx::cross<float> : kx::cross<double>)(*this, m, result);
    return result;
}

}  // namespace kx
