// Eigenvalues of matrices that need not be symmetric: reflections bring the matrix to Hessenberg form, iterated double
// steps of QR to a triangle but for 2 x 2 blocks (the Schur form), from which the vectors follow.
#include <algorithm>
#include <cmath>
#include <limits>

#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

constexpr double eps = std::numeric_limits<double>::epsilon();

struct Complex {
    double re, im;
};

// Without overflow in between.
Complex operator/(Complex x, Complex y) {
    // Dividing by the larger part first keeps the ratio r within 1, so no square of y is formed.
    // For 1 / (3 + 4i): r = 0.75, d = 6.25, giving 0.12 - 0.16i. A divisor of zero gives NaN;
    // complexVector avoids that, as its q is nonzero and it replaces a zero determinant.
    if (std::abs(y.re) > std::abs(y.im)) {
        const double r = y.im / y.re, d = y.re + r * y.im;
        return {(x.re + r * x.im) / d, (x.im - r * x.re) / d};
    }
    const double r = y.re / y.im, d = y.im + r * y.re;
    return {(r * x.re + x.im) / d, (r * x.im - x.re) / d};
}

// The calls build on each other: reduce, then iterate, and findVectors only if iterate returned
// true. H is overwritten at each stage, and by findVectors even with the vectors themselves, so an
// object serves for one matrix.
class Schur {
public:
    // One buffer holds H, V and the three arrays of n, in this order; H[n] and V[n] are the places
    // just past each square. The size needs n, which is therefore declared before the buffer.
    explicit Schur(const Mat& src) : n(src.rows), buffer(2 * size_t(n) * n + 3 * size_t(n)) {
        H = {buffer.data(), n};
        V = {H[n], n};
        re = V[n];
        im = re + n;
        reflector = im + n;
        for (int i = 0; i < n; i++) std::copy_n(src.ptr<double>(i), n, H[i]);
    }

    void reduce();
    bool iterate();  // false if it finds no end, as with values that aren't finite
    void findVectors();

    const double* values() const { return re; }
    const double* vectors(int row) const { return V[row]; }

private:
    struct Square {
        double* operator[](int i) const { return data + size_t(i) * n; }
        double* data;
        int n;
    };

    void splitPair(int last, double shift);
    void sweep(int l, int last, double x, double y, double w, bool stuck);
    void realVector(int last);
    void complexVector(int last);

    const int n;
    AutoBuffer<double, 5 * 5 * 2 + 3 * 5> buffer;
    Square H, V;                  // the form, and all turns that led to it
    double *re, *im, *reflector;  // of the eigenvalues; im is positive for the first of a pair
    double norm = 0;
};

// Step m reflects rows and columns m to high so that column m - 1 keeps a single element below the
// diagonal. Below that element the column isn't cleared: it still holds the reflector, which is
// needed again to build V.
void Schur::reduce() {
    const int high = n - 1;
    for (int m = 1; m < high; m++) {
        double scale = 0, h = 0;
        for (int i = m; i <= high; i++) scale += std::abs(H[i][m - 1]);
        if (scale == 0) continue;
        for (int i = high; i >= m; i--) {
            reflector[i] = H[i][m - 1] / scale;
            h += reflector[i] * reflector[i];
        }
        // The sign opposite to reflector[m] makes the subtraction below add magnitudes instead of
        // cancelling. A column (3, 4) has scale 7, h = 25/49 and g = -5/7, so H[m][m - 1] becomes
        // -5. Afterwards h is half the squared length of the reflector.
        const double g = reflector[m] > 0 ? -std::sqrt(h) : std::sqrt(h);
        h -= reflector[m] * g;
        reflector[m] -= g;
        for (int j = m; j < n; j++) {
            double f = 0;
            for (int i = high; i >= m; i--) f += reflector[i] * H[i][j];
            f /= h;
            for (int i = m; i <= high; i++) H[i][j] -= f * reflector[i];
        }
        for (int i = 0; i <= high; i++) {
            double f = 0;
            for (int j = high; j >= m; j--) f += reflector[j] * H[i][j];
            f /= h;
            for (int j = m; j <= high; j++) H[i][j] -= f * reflector[j];
        }
        reflector[m] *= scale;
        H[m][m - 1] = scale * g;
    }

    std::fill_n(V[0], size_t(n) * n, 0.0);
    for (int i = 0; i < n; i++) V[i][i] = 1;
    // Going backwards keeps reflector[m] intact until its own step, as each step overwrites only
    // the places after m. A zero in H[m][m - 1] marks a column that needed no reflection.
    for (int m = high - 1; m > 0; m--) {
        if (H[m][m - 1] == 0) continue;
        for (int i = m + 1; i <= high; i++) reflector[i] = H[i][m - 1];
        for (int j = m; j <= high; j++) {
            double g = 0;
            for (int i = m; i <= high; i++) g += reflector[i] * V[i][j];
            // The product of the two divisors is -h in unscaled terms, hence the plus sign in the
            // update below. Dividing twice avoids forming that product, which might underflow.
            g = g / reflector[m] / H[m][m - 1];
            for (int i = m; i <= high; i++) V[i][j] += g * reflector[i];
        }
    }
}

bool Schur::iterate() {
    for (int i = 0; i < n; i++)
        for (int j = std::max(i - 1, 0); j < n; j++) norm += std::abs(H[i][j]);

    // What has been taken off the whole remaining diagonal so far; it must be added back to every
    // eigenvalue found later.
    double shift = 0;
    for (int last = n - 1, sweeps = 0; last >= 0;) {
        int l = last;
        // Looks upwards for a negligible element beside the diagonal, so that rows l to last form
        // a block of their own. In a zero matrix no element could pass the test, hence the
        // condition on norm: every diagonal element is then accepted at once.
        for (; l > 0 && norm > 0; l--) {
            double s = std::abs(H[l - 1][l - 1]) + std::abs(H[l][l]);
            if (s == 0) s = norm;
            if (std::abs(H[l][l - 1]) < eps * s) break;
        }
        if (l == last) {
            H[last][last] += shift;
            re[last] = H[last][last];
            im[last] = 0;
            last--;
            sweeps = 0;
            continue;
        }
        if (l == last - 1) {
            splitPair(last, shift);
            last -= 2;
            sweeps = 0;
            continue;
        }

        // x + y and x * y - w are the trace and the determinant of the last 2 x 2 block. They
        // stand for both of its eigenvalues as shifts, so a complex pair needs no complex
        // arithmetic.
        double x = H[last][last], y = H[last - 1][last - 1], w = H[last][last - 1] * H[last - 1][last];
        if (sweeps == 10) {  // where a cycle is likely, any other shift helps
            shift += x;
            for (int i = 0; i <= last; i++) H[i][i] -= x;
            // Row last - 2 exists, since blocks of one and two have been dealt with above. A
            // cyclic permutation of three gets here: its x is 0, so the first ten sweeps turn
            // nothing; now s = 2, x = y = 1.5 and w = -1.75.
            const double s = std::abs(H[last][last - 1]) + std::abs(H[last - 1][last - 2]);
            x = y = 0.75 * s;
            w = -0.4375 * s * s;
        }
        if (sweeps == 30) {
            double s = (y - x) / 2;
            s = s * s + w;
            if (s > 0) {
                s = y < x ? -std::sqrt(s) : std::sqrt(s);
                s = x - w / ((y - x) / 2 + s);
                for (int i = 0; i <= last; i++) H[i][i] -= s;
                shift += s;
                x = y = w = 0.964;
            }
        }
        // The count starts anew with every value or pair found, so the limit holds for each of
        // them and not for the whole matrix.
        if (++sweeps > 300) return false;
        sweep(l, last, x, y, w, sweeps > 31);
    }
    return true;
}

// The eigenvalues of a block of two, which is made a triangle if they are real.
void Schur::splitPair(int last, double shift) {
    double *const upper = H[last - 1], *const lower = H[last];
    const double w = lower[last - 1] * upper[last];
    // The shift cancels out in p, and w doesn't contain it, so both can be taken before it is
    // added back. A negative q means a complex pair, whose block stays as it is.
    double p = (upper[last - 1] - lower[last]) / 2, q = p * p + w, z = std::sqrt(std::abs(q));
    upper[last - 1] += shift;
    double x = lower[last] += shift;
    if (q < 0) {
        re[last - 1] = re[last] = x + p;
        im[last - 1] = z;
        im[last] = -z;
        return;
    }
    // Adding z with the sign of p avoids cancellation; the other value follows from the product of
    // the two. For rows (4, 1) and (2, 3): p = 0.5, w = 2, z = 2, so the values are 3 + 2 = 5 and
    // 3 - 2 / 2 = 2.
    z = p >= 0 ? p + z : p - z;
    re[last - 1] = x + z;
    re[last] = z != 0 ? x - w / z : x + z;
    im[last - 1] = im[last] = 0;
    x = lower[last - 1];
    const double s = std::abs(x) + std::abs(z);
    p = x / s;
    q = z / s;
    const double r = std::sqrt(p * p + q * q);
    p /= r;
    q /= r;
    const auto turn = [=](double& a, double& b) {
        const double a0 = a;
        a = q * a0 + p * b;
        b = q * b - p * a0;
    };
    // (q, p) is the unit eigenvector of the first value, so this turn clears the element below the
    // diagonal. It covers whole rows and columns, beyond the block, because findVectors needs all
    // of the upper triangle.
    for (int j = last - 1; j < n; j++) turn(upper[j], lower[j]);
    for (int i = 0; i <= last; i++) turn(H[i][last - 1], H[i][last]);
    for (int i = 0; i < n; i++) turn(V[i][last - 1], V[i][last]);
}

// One double step of QR on rows l to `last`. A zero shift x ends it at once, unless the iteration is stuck for that.
void Schur::sweep(int l, int last, double x, double y, double w, bool stuck) {
    double p = 0, q = 0, r = 0;
    int m = last - 2;
    // Searches upwards for the lowest row where the step may begin, because the elements before it
    // are small enough to neglect. p, q and r are the scaled start of the first column of the
    // doubly shifted product. Testing m == l first keeps m - 1 from going below zero.
    for (;; m--) {
        const double z = H[m][m];
        r = x - z;
        double s = y - z;
        p = (r * s - w) / H[m + 1][m] + H[m][m + 1];
        q = H[m + 1][m + 1] - z - r - s;
        r = H[m + 2][m + 1];
        s = std::abs(p) + std::abs(q) + std::abs(r);
        p /= s;
        q /= s;
        r /= s;
        if (m == l || std::abs(H[m][m - 1]) * (std::abs(q) + std::abs(r)) <
                          eps * (std::abs(p) * (std::abs(H[m - 1][m - 1]) + std::abs(z) + std::abs(H[m + 1][m + 1]))))
            break;
    }
    // Clears what earlier sweeps or the reflectors of reduce left below the subdiagonal; the loop
    // below reads these places as part of the bulge it pushes down.
    for (int i = m + 2; i <= last; i++) {
        H[i][i - 2] = 0;
        if (i > m + 2) H[i][i - 3] = 0;
    }

    for (int k = m; k < last; k++) {
        const bool three = k != last - 1;
        if (k != m) {
            p = H[k][k - 1];
            q = H[k + 1][k - 1];
            r = three ? H[k + 2][k - 1] : 0;
            x = std::abs(p) + std::abs(q) + std::abs(r);
            if (x != 0) {
                p /= x;
                q /= x;
                r /= x;
            }
        }
        // For k == m, x is still the shift passed in; for later k it is the sum of magnitudes just
        // taken from column k - 1.
        if (x == 0 && !(stuck && k == m)) break;
        const double s = p < 0 ? -std::sqrt(p * p + q * q + r * r) : std::sqrt(p * p + q * q + r * r);
        if (s == 0) continue;
        if (k != m)
            H[k][k - 1] = -s * x;
        else if (l != m)
            H[k][k - 1] = -H[k][k - 1];
        // s has the sign of p, so nothing cancels. The reflection subtracts (x, y, z) times the
        // sum weighted by (1, q, r): for (3, 4), s = 5, x = 1.6, y = 0.8 and q = 0.5, the sum is 5
        // and the result (-5, 0).
        p += s;
        x = p / s;
        y = q / s;
        const double z = r / s;
        q /= p;
        r /= p;
        for (int j = k; j < n; j++) {
            double sum = H[k][j] + q * H[k + 1][j];
            if (three) {
                sum += r * H[k + 2][j];
                H[k + 2][j] -= sum * z;
            }
            H[k][j] -= sum * x;
            H[k + 1][j] -= sum * y;
        }
        const auto turn = [=](double* row) {
            double sum = x * row[k] + y * row[k + 1];
            if (three) {
                sum += z * row[k + 2];
                row[k + 2] -= sum * r;
            }
            row[k] -= sum;
            row[k + 1] -= sum * q;
        };
        // Below row k + 3 these columns are still zero. The rows start at 0 and not at l, since
        // the vectors need the full form.
        for (int i = 0; i <= std::min(last, k + 3); i++) turn(H[i]);
        for (int i = 0; i < n; i++) turn(V[i]);
    }
}

// The vectors of the Schur form take its place, column by column, and are then turned back.
void Schur::findVectors() {
    // The zero matrix: V is still the identity, which already holds its vectors.
    if (norm == 0) return;
    for (int last = n - 1; last >= 0; last--) {
        // The second of a pair comes first in this direction and fills both columns; the first,
        // with im above zero, is then passed over.
        if (im[last] == 0) realVector(last);
        if (im[last] < 0) complexVector(last);
    }
    // Columns go from the last to the first because column j of the result needs the old columns 0
    // to j of V. For the first column of a pair the sum misses no term, as complexVector puts 0 in
    // the row below.
    for (int j = n - 1; j >= 0; j--)
        for (int i = 0; i < n; i++) {
            double sum = 0;
            for (int k = 0; k <= j; k++) sum += V[i][k] * H[k][j];
            V[i][j] = sum;
        }
}

// Solves (H - p) v = 0 upwards from v[last] = 1, storing v in column last. The old H[i][last]
// enters r as the right side before it is overwritten.
void Schur::realVector(int last) {
    const double p = re[last];
    double z = 0, s = 0;  // of the second row of a block, kept for the first
    int l = last;
    H[last][last] = 1;
    for (int i = last - 1; i >= 0; i--) {
        const double w = H[i][i] - p;
        double r = 0;
        for (int j = l; j <= last; j++) r += H[i][j] * H[j][last];
        // The second row of a block can't be solved alone. As l stays put, the sum for the first
        // row leaves out both unknowns, and the two rows are then solved together.
        if (im[i] < 0) {
            z = w;
            s = r;
            continue;
        }
        l = i;
        if (im[i] == 0) {
            // An equal eigenvalue would give a division by zero, so a tiny pivot relative to the
            // norm replaces it.
            H[i][last] = -r / (w != 0 ? w : eps * norm);
        } else {
            const double x = H[i][i + 1], y = H[i + 1][i];
            // q is the determinant of the shifted block. The second unknown then comes from the
            // row with the larger coefficient.
            const double q = (re[i] - p) * (re[i] - p) + im[i] * im[i], t = (x * s - z * r) / q;
            H[i][last] = t;
            H[i + 1][last] = std::abs(x) > std::abs(z) ? (-r - w * t) / x : (-s - y * t) / z;
        }
        const double t = std::abs(H[i][last]);
        // Rescales once an element passes about 6.7e7, before later products can overflow; the
        // length of a vector is free.
        if (eps * t * t > 1)
            for (int j = i; j <= last; j++) H[j][last] /= t;
    }
}

// The vector belongs to p - q * i, the value with the positive imaginary part, as q is negative
// here. Its real parts go to column last - 1, its imaginary parts to column last.
void Schur::complexVector(int last) {
    const double p = re[last], q = im[last];
    const auto set = [=, this](int i, Complex v) {
        H[i][last - 1] = v.re;
        H[i][last] = v.im;
    };
    int l = last - 1;
    // Either row of the block gives the same ratio, with the last component fixed at i; the larger
    // of the two elements beside the diagonal decides which is used.
    if (std::abs(H[last][last - 1]) > std::abs(H[last - 1][last]))
        set(last - 1, {q / H[last][last - 1], -(H[last][last] - p) / H[last][last - 1]});
    else
        set(last - 1, Complex{0, -H[last - 1][last]} / Complex{H[last - 1][last - 1] - p, q});
    set(last, {0, 1});
    // Of the second row of a block, as in realVector, but here r and s are the real and imaginary
    // part of one sum.
    double z = 0, r = 0, s = 0;
    for (int i = last - 2; i >= 0; i--) {
        double ra = 0, sa = 0;
        for (int j = l; j <= last; j++) {
            ra += H[i][j] * H[j][last - 1];
            sa += H[i][j] * H[j][last];
        }
        const double w = H[i][i] - p;
        if (im[i] < 0) {
            z = w;
            r = ra;
            s = sa;
            continue;
        }
        l = i;
        if (im[i] == 0) {
            set(i, Complex{-ra, -sa} / Complex{w, q});
        } else {
            const double x = H[i][i + 1], y = H[i + 1][i];
            // The complex determinant of the shifted block. It vanishes if the same pair occurs
            // twice, and is then replaced by a tiny value.
            Complex v = {(re[i] - p) * (re[i] - p) + im[i] * im[i] - q * q, (re[i] - p) * 2 * q};
            if (v.re == 0 && v.im == 0)
                v.re = eps * norm * (std::abs(w) + std::abs(q) + std::abs(x) + std::abs(y) + std::abs(z));
            set(i, Complex{x * r - z * ra + q * sa, x * s - z * sa - q * ra} / v);
            const double a = H[i][last - 1], b = H[i][last];
            if (std::abs(x) > std::abs(z) + std::abs(q))
                set(i + 1, {(-ra - w * a + q * b) / x, (-sa - w * b - q * a) / x});
            else
                set(i + 1, Complex{-r - y * a, -s - y * b} / Complex{z, q});
        }
        const double t = std::max(std::abs(H[i][last - 1]), std::abs(H[i][last]));
        if (eps * t * t > 1)
            for (int j = i; j <= last; j++) set(j, {H[j][last - 1] / t, H[j][last] / t});
    }
}

// The bound is absolute: from 0.5 up, neighbouring doubles are further apart than this, so only
// equal elements pass. A NaN passes too, as its comparison is false.
bool isSymmetric(const Mat& m) {
    for (int i = 0; i < m.rows; i++)
        for (int j = 0; j < i; j++)
            if (std::abs(m.at<double>(i, j) - m.at<double>(j, i)) > 1e-16) return false;
    return true;
}

}  // namespace

void EigenvalueDecomposition::compute(InputArray _src, bool allowSymmetricPath) {
    const Mat src = _src.getMat();
    KX_Assert(src.rows == src.cols);
    KX_Assert(src.dims <= 2 && src.channels() == 1);
    Mat wide;
    src.convertTo(wide, KX_64F);
    if (allowSymmetricPath && src.depth() != KX_16F && isSymmetric(wide)) {
        Mat rows;
        // Here the values come as a column in the type of src, largest first, whereas the general
        // path gives a row of doubles in the order of the Schur form. The vectors come as rows and
        // are turned into columns.
        eigen(src, eigenvaluesOut, rows);
        transpose(rows, eigenvectorsOut);
        return;
    }

    const int n = src.rows;
    // The NaNs are what the caller sees if the iteration gives up.
    eigenvaluesOut = Mat(1, n, KX_64F, Scalar::all(NAN));
    eigenvectorsOut = Mat(n, n, KX_64F, Scalar::all(NAN));
    Schur schur(wide);
    schur.reduce();
    if (!schur.iterate()) return;
    schur.findVectors();
    // Only real parts are handed out: a complex pair shows as two equal values, with the real and
    // imaginary parts of its vector in two adjoining columns.
    std::copy_n(schur.values(), n, eigenvaluesOut.ptr<double>());
    for (int i = 0; i < n; i++) std::copy_n(schur.vectors(i), n, eigenvectorsOut.ptr<double>(i));
}

void eigenNonSymmetric(InputArray _src, OutputArray values, OutputArray vectors) {
    const Mat src = _src.getMat();
    const int type = src.type(), n = src.rows;
    KX_Assert(src.rows == src.cols);
    KX_Assert(type == KX_32F || type == KX_64F);
    EigenvalueDecomposition decomposition;
    // Without the symmetric path the values are sure to be a row of doubles, as the reads below
    // require.
    decomposition.compute(src, false);
    const Mat all = decomposition.eigenvalues(), columns = decomposition.eigenvectors();
    Mat index, sorted(n, 1, KX_64F), rows(n, n, KX_64F);
    sortIdx(all, index, SORT_BY_ROW | SORT_DESCEND);
    for (int i = 0; i < n; i++) {
        const int from = index.at<int>(0, i);
        sorted.at<double>(i, 0) = all.at<double>(0, from);
        // The reshaped row is an n x 1 view of the same memory, so the column is copied straight
        // into row i.
        columns.col(from).copyTo(rows.row(i).reshape(1, n));
    }
    sorted.convertTo(values, type);
    if (vectors.needed()) rows.convertTo(vectors, type);
}

}  // namespace kx
