// Decompositions beside plain code for the same.
#include <cmath>

#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Gaussian elimination with row pivots, for one column.
void eliminate(double* a, int n, double* b) {
    // Works in place: `a` is destroyed and the solution ends up in `b`. With rows (0, 2) and (4,
    // 2) and b = (2, 6), the rows swap, then b[1] = 2 / 2 = 1 and b[0] = (6 - 2 * 1) / 4 = 1.
    for (int i = 0; i < n; i++) {
        // Takes the largest value at or below the diagonal, which keeps the factors within -1 to 1
        // and avoids a zero divisor unless the matrix is singular.
        int p = i;
        for (int j = i + 1; j < n; j++)
            if (std::abs(a[j * n + i]) > std::abs(a[p * n + i])) p = j;
        // Starts at column i, since the columns to the left are finished and not read again.
        for (int k = i; k < n; k++) std::swap(a[i * n + k], a[p * n + k]);
        std::swap(b[i], b[p]);
        for (int j = i + 1; j < n; j++) {
            const double f = a[j * n + i] / a[i * n + i];
            for (int k = i; k < n; k++) a[j * n + k] -= f * a[i * n + k];
            b[j] -= f * b[i];
        }
    }
    // From the last row up, as each row needs the unknowns to its right already solved.
    for (int i = n - 1; i >= 0; i--) {
        for (int k = i + 1; k < n; k++) b[i] -= a[i * n + k] * b[k];
        b[i] /= a[i * n + i];
    }
}

// One-sided rotations of the rows.
void rotateToSingularValues(double* a, int n, double* v) {
    // Index i is on the diagonal when n + 1 divides it, 0, 4 and 8 for n = 3, so v starts as the
    // identity.
    for (int i = 0; i < n * n; i++) v[i] = i % (n + 1) == 0;
    // Sweeps over all pairs of rows until one whole sweep turns nothing. The rows are then
    // orthogonal and their lengths are the singular values, which are left for the caller to take.
    for (bool rotated = true; rotated;) {
        rotated = false;
        for (int i = 0; i < n; i++)
            for (int j = i + 1; j < n; j++) {
                double *x = a + i * n, *y = a + j * n, aa = 0, bb = 0, p = 0;
                for (int k = 0; k < n; k++) {
                    aa += x[k] * x[k];
                    bb += y[k] * y[k];
                    p += x[k] * y[k];
                }
                // Rows this close to orthogonal are left alone, else rounding could keep the
                // sweeps going. A zero row passes too, as 0 <= 0.
                if (std::abs(p) <= 1e-15 * std::sqrt(aa * bb)) continue;
                // The angle that makes the two rows orthogonal. For (2, 1) and (1, 2), aa = bb = 5
                // and p = 4 give 45 degrees, and the new rows have lengths 3 and 1.
                const double angle = std::atan2(2 * p, aa - bb) / 2, c = std::cos(angle), s = std::sin(angle);
                const auto turn = [=](double& q, double& r) {
                    // Kept aside because the next line still needs the old q.
                    const double t = c * q + s * r;
                    r = c * r - s * q;
                    q = t;
                };
                for (int k = 0; k < n; k++) turn(x[k], y[k]);
                for (int k = 0; k < n; k++) turn(v[i * n + k], v[j * n + k]);
                rotated = true;
            }
    }
}

}  // namespace

BENCH(decompositions) {
    for (int n : {3, 200}) {
        Mat_<double> a(n, n), b(n, 1), x(n, 1), work, inverse(n, n), v(n, n);
        // Reseeds the shared generator, so every run measures the same matrices.
        theRNG() = RNG(1);
        randu(a, -1, 1);
        randu(b, -1, 1);
        const auto sized = [n](const char* name) { return name + (" 64F, order " + std::to_string(n)); };
        // The copies belong to the timed work, since eliminate destroys its inputs.
        measure(sized("solve by plain elimination"), copyOf(a), [&] {
            a.copyTo(work);
            b.copyTo(x);
            eliminate(work.ptr<double>(), n, x.ptr<double>());
        });
        measure(sized("solve"), copyOf(a), [&] { solve(a, b, x); });
        measure(sized("invert"), copyOf(a), [&] { invert(a, inverse); });
        // A product with its own transpose plus the identity is symmetric and positive definite,
        // as Cholesky requires.
        const Mat definite = a * a.t() + Mat::eye(n, n, KX_64F);
        measure(sized("solve by Cholesky"), copyOf(a), [&] { solve(definite, b, x, DECOMP_CHOLESKY); });
        measure(sized("invert by Cholesky"), copyOf(a), [&] { invert(definite, inverse, DECOMP_CHOLESKY); });
        measure(sized("solve by QR"), copyOf(a), [&] { solve(a, b, x, DECOMP_QR); });
        measure(sized("singular values by plain rotations"), copyOf(a), [&] {
            a.copyTo(work);
            rotateToSingularValues(work.ptr<double>(), n, v.ptr<double>());
        });
        measure(sized("SVD"), copyOf(a), [&] { SVD svd(a); });
        // Adding the transpose gives the symmetric matrix that eigen expects.
        const Mat symmetric = a + a.t();
        Mat values;
        measure(sized("eigen"), copyOf(a), [&] { eigen(symmetric, values, v); });
    }
}
