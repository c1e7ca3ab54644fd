// The discrete cosine transform, by a Fourier transform of the same length: the even values in order, then the odd ones
// from the last to the first, have a spectrum that a turn of each frequency makes the cosine transform.
#include <atomic>
#include <cmath>
#include <numbers>

#include "core/src/arrays/outputs.hpp"
#include "core/src/system/singleton.hpp"
#include "core/src/transforms/lines.hpp"
#include "kestrix2/core/hal/transforms.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

namespace {

// Computes orthonormal cosine transforms of even length, forward or inverse, over many lines at a
// time. A plan for two dimensions holds one transform for the rows and one for the columns; the
// row pass writes to the destination and the column pass then works in place there. The transforms
// are constant once made and take their scratch room per call, which lets threads share those kept
// for short lengths. The array functions build such a plan, create the output and apply it once.
template <class T>
class Cosines {
public:
    Cosines(int length, bool inverse_) : n(length), inverse(inverse_), fourier(n), turn(turns<T>(4 * n, n / 2 + 1)) {
        // The factors of the orthonormal transform are merged into the turns. For n = 8 the
        // forward scale is 2 * sqrt(0.0625) = 0.5, and 0.354 for frequency 0. The inverse holds
        // half of that, 0.25, because turnBack doubles the entries that need it.
        const double scale = (inverse ? 1 : 2) * std::sqrt(0.5 / n);
        for (auto& w : turn) w = {static_cast<T>(w.re * scale), static_cast<T>(w.im * scale)};
        turn[0].re *= T(std::numbers::sqrt2 / 2);
    }

    void operator()(const Lines<const T>& src, const Lines<T>& dst) const {
        Workspace<T> scratch(n, src.count == 1 ? 1 : simd::Vec<T>::lanes);
        inLanes<T>(src.count, [&](int first, int count, int lanes) {
            Split<T> a = scratch.first(), b = scratch.second();
            // Neighbouring values are loaded as the real and imaginary parts of n / 2 complex
            // numbers, the layout that value() addresses. This is why n must be even.
            load(src.at(first, count).pairs(), n / 2, a, lanes);
            if (inverse) {
                turnBack(a, b, lanes);
                const Split<T> v = fourier.inverse(b, a, lanes);
                // The Fourier transform may leave its result in either buffer. The swap makes `a`
                // the other one, since sort can't work in place, and the store below finds the
                // result in `a` both ways.
                if (v.re == a.re) std::swap(a, b);
                sort(v, a, lanes, false);
            } else {
                sort(a, b, lanes, true);
                const Split<T> x = fourier.forward(b, a, lanes);
                // As above: turnToCosines must not write over the spectrum it reads.
                if (x.re == a.re) std::swap(a, b);
                turnToCosines(x, a, lanes);
            }
            store(a, dst.at(first, count).pairs(), n / 2, lanes, T(1));
        });
    }

private:
    // Where value i of a line lies: even ones are real parts, odd ones imaginary parts.
    static T* value(Split<T> line, int i, int lanes) { return (i % 2 ? line.im : line.re) + ptrdiff_t(i / 2) * lanes; }

    // For n = 8 the forward order is 0 2 4 6 7 5 3 1: value 3 goes to place 8 - 1 - 1 = 6. The
    // inverse copies from place j back to i.
    void sort(Split<T> from, Split<T> to, int lanes, bool forward) const {
        for (int i = 0; i < n; i++) {
            const int j = i % 2 ? n - 1 - i / 2 : i / 2;
            std::copy_n(value(from, forward ? i : j, lanes), lanes, value(to, forward ? j : i, lanes));
        }
    }
    // Each turned frequency k gives two coefficients: its real part is number k, its negated
    // imaginary part number n - k. For n = 8, k = 1 yields 1 and 7.
    void turnToCosines(Split<T> x, Split<T> to, int lanes) const {
        for (int k = 0; k <= n / 2; k++) {
            const T re = turn[k].re, im = turn[k].im;
            const Split<T> from = x + ptrdiff_t(k) * lanes;
            T* const low = value(to, k, lanes);
            for (int l = 0; l < lanes; l++) low[l] = re * from.re[l] - im * from.im[l];
            // Frequency 0 would write its partner past the end of the line, and n / 2 is its own
            // partner.
            if (k == 0 || 2 * k == n) continue;
            T* const high = value(to, n - k, lanes);
            for (int l = 0; l < lanes; l++) high[l] = -im * from.re[l] - re * from.im[l];
        }
    }
    // Undoes turnToCosines: coefficients k and n - k are joined into one complex number and turned
    // by the conjugate.
    void turnBack(Split<T> x, Split<T> to, int lanes) const {
        for (int k = 0; k <= n / 2; k++) {
            const bool real = k == 0 || 2 * k == n;
            // At n / 2 both partners are the same coefficient, so the two products add up to twice
            // one of them. Frequency 0 has no partner, and its turn is stored at half the size, so
            // it is doubled as well.
            const T re = real ? 2 * turn[k].re : turn[k].re, im = turn[k].im;
            const T *const low = value(x, k, lanes), *const high = real ? low : value(x, n - k, lanes);
            const Split<T> v = to + ptrdiff_t(k) * lanes;
            for (int l = 0; l < lanes; l++) {
                v.re[l] = real ? re * low[l] : re * low[l] - im * high[l];
                v.im[l] = real ? 0 : -im * low[l] - re * high[l];
            }
        }
    }

    const int n;
    const bool inverse;
    RealFourier<T> fourier;
    LargeVector<Complex<T>> turn;
};

// Those of short lines are asked for again and again, for one small block after the other. They are made once, serve
// all threads and last as long as the process.
template <class T>
std::shared_ptr<const Cosines<T>> cosinesOf(int length, bool inverse) {
    constexpr int longest = 64;
    // Longer ones belong to the plan that asked for them and go with it.
    if (length > longest) return std::make_shared<const Cosines<T>>(length, inverse);
    static constinit std::atomic<const Cosines<T>*> made[longest / 2 + 1][2] = {};  // lengths are even
    auto& place = made[length / 2][inverse];
    const Cosines<T>* cosines = place.load(std::memory_order_acquire);
    if (!cosines) {
        const std::lock_guard lock(getInitializationMutex());
        // Another thread may have made it while this one waited for the lock. The release below
        // pairs with the acquire above, so whoever sees the pointer sees the finished object.
        cosines = place.load(std::memory_order_relaxed);
        if (!cosines) place.store(cosines = new Cosines<T>(length, inverse), std::memory_order_release);
    }
    // Shares ownership with an empty pointer, so nothing is counted and the kept object is not
    // deleted.
    return {std::shared_ptr<void>(), cosines};
}

template <class T>
class Dct2D : public hal::DCT2D {
public:
    // A side of length 1 gets no transform, as its cosine transform is the value itself.
    Dct2D(int width_, int height_, int flags) : width(width_), height(height_) {
        const bool inverse = flags & DFT_INVERSE, byColumns = height > 1 && !(flags & DFT_ROW_WISE);
        if (width > 1) rows = cosinesOf<T>(width, inverse);
        if (byColumns) columns = cosinesOf<T>(height, inverse);
    }

    void apply(const uchar* src_, size_t srcStep_, uchar* dst_, size_t dstStep_) override {
        const T* src = reinterpret_cast<const T*>(src_);
        T* const dst = reinterpret_cast<T*>(dst_);
        ptrdiff_t srcStep = srcStep_ / sizeof(T);
        const ptrdiff_t dstStep = dstStep_ / sizeof(T);
        // With neither pass, for a single column by rows or a single value, the input is just
        // copied. If there are only columns, they read the source directly.
        if (rows || !columns) {
            if (rows)
                (*rows)({src, 1, 0, srcStep, height}, {dst, 1, 0, dstStep, height});
            else
                for (int y = 0; y < height; y++) dst[y * dstStep] = src[y * srcStep];
            src = dst;
            srcStep = dstStep;
        }
        if (columns) (*columns)({src, srcStep, 0, 1, width}, {dst, dstStep, 0, 1, width});
    }

private:
    const int width, height;
    std::shared_ptr<const Cosines<T>> rows, columns;
};

}  // namespace

std::shared_ptr<hal::DCT2D> hal::DCT2D::create(int width, int height, int depth, int flags) {
    // The height is free in row-wise mode, where no column is transformed.
    const auto possible = [](int length) { return length <= 1 || length % 2 == 0; };
    KX_RequireIn("apply", possible(width) && (flags & DFT_ROW_WISE || possible(height)), Error::NotImplemented,
                 "Odd-size DCT's are not implemented");
    KX_Assert(depth == KX_32F || depth == KX_64F);
    if (depth == KX_32F) return std::make_shared<Dct2D<float>>(width, height, flags);
    return std::make_shared<Dct2D<double>>(width, height, flags);
}

void dct(InputArray _src, OutputArray _dst, int flags) {
    Mat src = _src.getMat();
    const int type = src.type();
    KX_Assert(type == KX_32FC1 || type == KX_64FC1);
    KX_Assert(src.dims <= 2);
    if (src.empty()) return void(createOutput(_dst, src, type, {}));
    // Made before the output, so a size that is refused leaves the destination as it was.
    const auto plan = hal::DCT2D::create(src.cols, src.rows, src.depth(), flags);
    const Mat dst = createOutput(_dst, src, type, {&src});
    plan->apply(src.data, src.step, dst.data, dst.step);
}

void idct(InputArray src, OutputArray dst, int flags) { dct(src, dst, flags | DFT_INVERSE); }

}  // namespace kx
