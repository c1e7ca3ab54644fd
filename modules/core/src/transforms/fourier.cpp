/*
 * Computes discrete Fourier transforms of several lines side by side, one pass per factor of the
 * length. Each pass reads one array and writes the other, sorting as it goes, so no reordering is
 * left for the end and the caller must take the array that is returned. Factors 2, 3, 4, 5 and 8
 * have butterflies of their own, other primes are summed directly, and large ones become a
 * convolution that runs an inner transform of a fast length. The constructor factors the length
 * and fills the table of turns which the passes then share. Real lines of even length go through a
 * complex transform of half the length, with a step that splits or joins the spectra. Nothing is
 * scaled: forward and then inverse gives the values times the length.
 */
#include "core/src/transforms/fourier.hpp"

#include <cmath>
#include <numbers>

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/lanes.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

using namespace simd;

namespace {

// A complex number, or a vector of them. V is a vector of T or T itself.
template <class V>
struct Pair {
    V re, im;
};
// Is 1 where V is T itself, so the same kernel serves vectors and single numbers.
template <class V, class T>
constexpr int lanesOf = sizeof(V) / sizeof(T);

using simd::all, simd::get, simd::put;
template <class V, class T>
KX_SIMD_INLINE Pair<V> all(Complex<T> w) {
    return {all<V>(w.re), all<V>(w.im)};
}
template <class V, class T>
KX_SIMD_INLINE Pair<V> get(Split<T> p) {
    return {get<V>(p.re), get<V>(p.im)};
}
template <class V, class T>
KX_SIMD_INLINE void put(Split<T> p, Pair<V> v) {
    put(p.re, v.re);
    put(p.im, v.im);
}

template <class V>
KX_SIMD_INLINE Pair<V> operator+(Pair<V> a, Pair<V> b) {
    return {a.re + b.re, a.im + b.im};
}
template <class V>
KX_SIMD_INLINE Pair<V> operator-(Pair<V> a, Pair<V> b) {
    return {a.re - b.re, a.im - b.im};
}
template <class V>
KX_SIMD_INLINE Pair<V> operator*(Pair<V> a, Pair<V> b) {
    return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}
// Two multiplications instead of the four of a complex product, for factors that are real.
template <class V>
KX_SIMD_INLINE Pair<V> scaled(Pair<V> a, V f) {
    return {a.re * f, a.im * f};
}
// Multiplies by i with a swap and a sign, so it adds no rounding error. The transform turns by
// negative angles, which is why the butterflies below subtract its result for the lower frequency
// and add it for the upper one.
template <class V>
KX_SIMD_INLINE Pair<V> timesI(Pair<V> a) {
    return {-a.im, a.re};
}

// ---- Transforms of R values in registers ----

template <class T, class V>
KX_SIMD_INLINE void butterfly(Pair<V> (&v)[2]) {
    const Pair<V> a = v[0], b = v[1];
    v[0] = a + b;
    v[1] = a - b;
}
template <class T, class V>
KX_SIMD_INLINE void butterfly(Pair<V> (&v)[3]) {
    const V sin60 = all<V>(T(std::numbers::sqrt3 / 2)), half = all<V>(T(0.5));
    // Outputs 1 and 2 share the real part of the turns, cos 120 = -1/2, in `h`, and differ only in
    // the sign of the sine part `t`.
    const Pair<V> sum = v[1] + v[2], h = v[0] - scaled(sum, half), t = timesI(scaled(v[1] - v[2], sin60));
    v[0] = v[0] + sum;
    v[1] = h - t;
    v[2] = h + t;
}
template <class T, class V>
KX_SIMD_INLINE void butterfly(Pair<V> (&v)[4]) {
    const Pair<V> a = v[0] + v[2], b = v[0] - v[2], c = v[1] + v[3], d = timesI(v[1] - v[3]);
    v[0] = a + c;
    v[1] = b - d;
    v[2] = a - c;
    v[3] = b + d;
}
template <class T, class V>
KX_SIMD_INLINE void butterfly(Pair<V> (&v)[5]) {
    const V quarter = all<V>(T(0.25)), c = all<V>(T(0.5590169943749475));  // (cos 72 - cos 144) / 2
    const V s72 = all<V>(T(0.9510565162951535)), s144 = all<V>(T(0.5877852522924731));
    const Pair<V> p = v[1] + v[4], q = v[2] + v[3], m = v[1] - v[4], n = v[2] - v[3], sum = p + q;
    // As cos 72 = -1/4 + c and cos 144 = -1/4 - c, `a` is v[0] + cos 72 * p + cos 144 * q and `b`
    // has the cosines exchanged. This takes two real factors where the plain sums need four.
    const Pair<V> t = v[0] - scaled(sum, quarter), u = scaled(p - q, c), a = t + u, b = t - u;
    const Pair<V> d = timesI(scaled(m, s72) + scaled(n, s144)), e = timesI(scaled(m, s144) - scaled(n, s72));
    v[0] = v[0] + sum;
    v[1] = a - d;
    v[2] = b - e;
    v[3] = b + e;
    v[4] = a + d;
}
template <class T, class V>
KX_SIMD_INLINE void butterfly(Pair<V> (&v)[8]) {
    const V r = all<V>(T(std::numbers::sqrt2 / 2));
    // The values are split into two transforms of 4, which work in place on these copies, so v can
    // be overwritten at the end.
    Pair<V> even[] = {v[0], v[2], v[4], v[6]}, odd[] = {v[1], v[3], v[5], v[7]};
    butterfly<T>(even);
    butterfly<T>(odd);
    // The odd half is turned by 0, 45, 90 and 135 degrees clockwise. Turning by 45 multiplies by
    // (1 - i) * r, so a sum, a difference and one factor do for a full product; turning by 90 only
    // swaps the parts.
    const Pair<V> turned[] = {odd[0],
                              scaled<V>({odd[1].re + odd[1].im, odd[1].im - odd[1].re}, r),
                              {odd[2].im, -odd[2].re},
                              scaled<V>({odd[3].im - odd[3].re, -odd[3].re - odd[3].im}, r)};
    unrolled<4>([&](auto k) {
        v[k] = even[k] + turned[k];
        v[k + 4] = even[k] - turned[k];
    });
}

// ---- Passes ----
//
// Before each, there are `span` numbers that belong to different transforms and lie side by side, in `groups` times R
// runs. R of them that lie `groups` apart become neighbours, so that in the end all numbers are in order.

template <class T, int R>
void pass(Split<T> src, Split<T> dst, int groups, int span, const Complex<T>* turn, int turnStep) {
    // With length 12 and one lane, the first pass has R = 4, groups = 3 and span = 1: p = 1 reads
    // the places 1, 4, 7, 10 and writes 4 to 7. The second has R = 3, groups = 1 and span = 4. src
    // and dst must not overlap, since places are written that later rounds still have to read.
    for (int p = 0; p < groups; p++) {
        const Split<T> in = src + ptrdiff_t(p) * span, out = dst + ptrdiff_t(p) * R * span;
        const ptrdiff_t apart = ptrdiff_t(groups) * span;
        alongRow<T>(0, span, [&](auto lane, int q) KX_INLINED {
            using V = decltype(lane);
            Pair<V> v[R];
            unrolled<R>([&](auto k) { v[k] = get<V>(in + (q + k * apart)); });
            butterfly<T>(v);
            // Output 0 would be multiplied by turn[0], which is 1. For the others the index (k +
            // 1) * p * turnStep stays below R * groups * turnStep, the length, so it needs no
            // remainder.
            put(out + q, v[0]);
            unrolled<R - 1>([&](auto k) {
                put(out + (q + (k + 1) * span), v[k + 1] * all<V>(turn[ptrdiff_t(k + 1) * p * turnStep]));
            });
        });
    }
}

// Any odd number of values.
template <class T>
void passOf(int R, Split<T> src, Split<T> dst, int groups, int span, const Complex<T>* turn, int turnStep, int length) {
    const ptrdiff_t apart = ptrdiff_t(groups) * span;
    // A span shorter than a vector is done number by number, so one lane is enough then. The first
    // place of `v` stays unused, because value 0 is kept in `first`.
    const int size = R * (span < simd::Vec<T>::lanes ? 1 : simd::Vec<T>::lanes);
    AutoBuffer<T> buffer(2 * size);
    const Split<T> v = {buffer.data(), buffer.data() + size};
    for (int p = 0; p < groups; p++)
        alongRow<T>(0, span, [&](auto lane, int q) {
            using V = decltype(lane);
            constexpr int n = lanesOf<V, T>;
            const Split<T> in = src + (ptrdiff_t(p) * span + q), out = dst + (ptrdiff_t(p) * R * span + q);
            const Pair<V> first = get<V>(in);
            Pair<V> sum = first;
            for (int j = 1; 2 * j < R; j++) {  // sums and differences of what turns both ways
                const Pair<V> a = get<V>(in + j * apart), b = get<V>(in + (R - j) * apart);
                put(v + j * n, a + b);
                put(v + (R - j) * n, a - b);
                sum = sum + (a + b);
            }
            put(out, sum);
            // Frequencies k and R - k have the same cosines and opposite sines, so one round of
            // sums yields both: `even` gathers the cosine part and `odd` the sine part, which
            // counts as imaginary.
            for (int k = 1; 2 * k < R; k++) {
                Pair<V> even = first, odd = {};
                for (int j = 1; 2 * j < R; j++) {
                    // The table holds turns of the whole length, so steps of length / R give those
                    // of R. For R = 7 and length = 14, j = k = 3 gives 9 % 7 * 2 = 4, and 4/14 is
                    // the 2/7 wanted. The product is taken in 64 bits as it can exceed an int for
                    // large R.
                    const Complex<T> w = turn[int64(j) * k % R * (length / R)];
                    even = even + scaled(get<V>(v + j * n), all<V>(w.re));
                    odd = odd + scaled(get<V>(v + (R - j) * n), all<V>(w.im));
                }
                const Pair<V> side = timesI(odd);
                put(out + ptrdiff_t(k) * span, (even + side) * all<V>(turn[ptrdiff_t(k) * p * turnStep]));
                put(out + ptrdiff_t(R - k) * span, (even - side) * all<V>(turn[ptrdiff_t(R - k) * p * turnStep]));
            }
        });
}

// Whether the sums of `passOf`, whose number grows with the square of R, take far longer than a detour. (The limit
// above keeps its length in the range of int, times a vector's lanes.)
constexpr bool needsDetour(int R) { return R > 200 && R < 1 << 26; }

// Needs n > 0, as 0 would be halved forever; 1 gives an empty list, for which the transform
// returns its input. Equal factors end up side by side, which the constructor of Fourier relies on
// to share detours.
std::vector<int> factorize(int n) {
    std::vector<int> factors;
    int twos = 0;
    for (; n % 2 == 0; n /= 2) twos++;
    // Stopping at four twos gives 4 * 4 rather than 8 * 2: 2^7 becomes 8, 4, 4 and 2^5 becomes 8,
    // 4. A factor of 2 is left only if n is twice an odd number.
    for (; twos >= 3 && twos != 4; twos -= 3) factors.push_back(8);
    for (; twos >= 2; twos -= 2) factors.push_back(4);
    if (twos) factors.push_back(2);
    for (int f = 5; f > 1; f -= 2)
        for (; n % f == 0; n /= f) factors.push_back(f);
    // Composite f find nothing to divide, as their primes are gone by then. What remains above 1
    // has no divisor up to its root and so is prime. The square is taken in 64 bits because it can
    // pass the range of int before the loop ends.
    for (int f = 7; int64(f) * f <= n; f += 2)
        for (; n % f == 0; n /= f) factors.push_back(f);
    if (n > 1) factors.push_back(n);
    return factors;
}

}  // namespace

// Each entry is the product of a coarse turn, at a multiple of `steps`, and a fine one below
// `steps`. For n = count = 1000, steps is 32, so 32 + 32 calls of sincos replace 1000. The
// products are made in double even when T is float.
template <class T>
LargeVector<Complex<T>> turns(int n, int count) {
    // A fine and a coarse step for each.
    const int steps = 1 << (std::bit_width(unsigned(n)) / 2);
    const auto turn = [n](int64 k) -> Complex<double> {
        // The difference from the nearest quarter is exact in integers and leaves an angle within
        // 45 degrees; the switch then puts the quarter turns back. For n = 8 and k = 3, quarter is
        // 2 and the angle -45 degrees, so the result is {-c, s}, both about -0.707.
        const int64 quarter = (4 * k + n / 2) / n;  // the nearest, from which the angle is small
        const double angle = 2 * std::numbers::pi * (double(4 * k - quarter * n) / 4 / n);
        const auto [s, c] = math::sincos(angle);
        switch (quarter & 3) {
            case 0:
                return {c, -s};
            case 1:
                return {-s, -c};
            case 2:
                return {-c, s};
            default:
                return {s, c};
        }
    };
    // In vectors, as GCC fuses products that are added and subtracted in turns. What they write too much, the next
    // block repairs.
    constexpr int lanes = simd::Vec<T>::lanes;
    // The extra lanes are for vectors that read past the last fine step, which happens when
    // `steps` is less than a vector.
    std::vector<double> fineRe(steps + lanes), fineIm(steps + lanes);
    for (int k = 0; k < std::min(steps, count); k++) {
        const auto w = turn(k);
        fineRe[k] = w.re;
        fineIm[k] = w.im;
    }
    // The last block may begin at count - 1 and still writes all its steps, rounded up to whole
    // vectors. The surplus is cut off at the end.
    LargeVector<Complex<T>> all(size_t(count) + steps + lanes);
    for (int first = 0; first < count; first += steps) {
        const auto coarse = turn(first);
        const f64x4 re = splat<f64x4>(coarse.re), im = splat<f64x4>(coarse.im);
        const auto product = [&](int k) -> Pair<f64x4> {
            return Pair<f64x4>{re, im} * get<f64x4>(Split<double>{&fineRe[k], &fineIm[k]});
        };
        for (int k = 0; k < steps; k += lanes) {
            T* const to = &all[first + k].re;
            const Pair<f64x4> w = product(k);
            if constexpr (std::is_same_v<T, double>) {
                storeChannels(to, {w.re, w.im});
            } else {
                const Pair<f64x4> next = product(k + 4);
                storeChannels(to, {toFloat(w.re, next.re), toFloat(w.im, next.im)});
            }
        }
    }
    all.resize(count);
    return all;
}

// Transforms R values, R a large prime, by a convolution: 2jk = j^2 + k^2 - (k - j)^2 makes it one of the values, each
// turned by its j^2, with the turns back. Its length may be any from 2R - 1 on, so it is one that is fast.
template <class T>
class Fourier<T>::Detour {
public:
    // The inner length has no prime factor above 5, so `whole` makes no detours itself and the
    // recursion ends. For R = 211 it is 432, the first fast size from 421 on. `whole` must be
    // declared before `spectrum`, which takes its size from it.
    explicit Detour(int R_) : R(R_), whole(getOptimalDFTSize(2 * R - 1)), turn(R), spectrum(whole.length) {
        const auto all = turns<T>(2 * R, 2 * R);
        // The turn by half of j^2 / R has period 2R in j^2, hence the table of 2R. The square
        // needs 64 bits, as it overflows an int from j = 46341 on.
        for (int j = 0; j < R; j++) turn[j] = all[int64(j) * j % (2 * R)];
        LargeVector<T> buffer(4 * spectrum.size());
        const Split<T> back = {buffer.data(), buffer.data() + whole.length};
        for (int j = 0; j < R; j++)
            for (const int i : {j, (whole.length - j) % whole.length}) put(back + i, Pair<T>{turn[j].re, -turn[j].im});
        const Split<T> s = whole.forward(back, back + 2 * whole.length, 1);
        // Dividing here once makes up for the inverse transform, which doesn't scale.
        for (int k = 0; k < whole.length; k++) spectrum[k] = {s.re[k] / whole.length, s.im[k] / whole.length};
    }

    // Has the same layout and outer turns as the pass for small factors, so either can stand at a
    // given step. `out` is written before `in` is read a second time, so the two arrays must be
    // apart.
    void pass(Split<T> src, Split<T> dst, int groups, int span, const Complex<T>* outerTurn, int turnStep) const {
        constexpr int lanes = simd::Vec<T>::lanes;
        const ptrdiff_t apart = ptrdiff_t(groups) * span;
        Workspace<T> scratch(whole.length, span < lanes ? 1 : lanes);
        const Split<T> first = scratch.first(), second = scratch.second();
        for (int p = 0; p < groups; p++)
            alongRow<T>(0, span, [&](auto lane, int q) {
                using V = decltype(lane);
                constexpr int n = lanesOf<V, T>;
                const auto times = [](Split<T> x, Complex<T> w) KX_INLINED { return get<V>(x) * all<V>(w); };
                const Split<T> in = src + (ptrdiff_t(p) * span + q), out = dst + (ptrdiff_t(p) * R * span + q);
                Pair<V> sum = get<V>(in);  // is frequency 0, real if the values are
                for (int j = 1; 2 * j < R; j++) sum = sum + (get<V>(in + j * apart) + get<V>(in + (R - j) * apart));
                put(out, sum);
                // The convolution: turn the values, fill up with zeros, transform, multiply by the
                // stored spectrum, transform back and turn again. The zeros are needed in each
                // round, as the transforms before have overwritten both scratch arrays.
                for (int j = 0; j < R; j++) put(first + j * n, times(in + j * apart, turn[j]));
                std::fill(first.re + R * n, first.re + whole.length * n, T(0));
                std::fill(first.im + R * n, first.im + whole.length * n, T(0));
                const Split<T> x = whole.forward(first, second, n);
                for (int k = 0; k < whole.length; k++) put(x + k * n, times(x + k * n, spectrum[k]));
                // `forward` may return either scratch array, depending on its number of passes, so
                // the spare one has to be found by comparison.
                const Split<T> y = whole.inverse(x, x.re == first.re ? second : first, n);
                for (int k = 1; k < R; k++) {
                    put(y + k * n, times(y + k * n, turn[k]));
                    put(out + ptrdiff_t(k) * span, times(y + k * n, outerTurn[ptrdiff_t(k) * p * turnStep]));
                }
            });
    }

    const int R;

private:
    const Fourier whole;
    LargeVector<Complex<T>> turn, spectrum;
};

// Equal factors are neighbours, so comparing with the last detour is enough to share its tables.
// There is still one entry for each large factor, because `forward` moves on by one entry each
// time it meets one.
template <class T>
Fourier<T>::Fourier(int length_) : length(length_), factors(factorize(length)), turn(turns<T>(length, length)) {
    for (const int R : factors)
        if (needsDetour(R))
            detours.push_back(!detours.empty() && detours.back()->R == R ? detours.back()
                                                                         : std::make_shared<const Detour>(R));
}

template <class T>
Split<T> Fourier<T>::forward(Split<T> data, Split<T> spare, int lanes) const {
    // At each step groups * R * span is length * lanes. `span` starts at `lanes`, so the lanes are
    // carried along like numbers of different transforms, and span / lanes is the product of the
    // factors already done.
    int groups = length, span = lanes;
    auto detour = detours.begin();
    for (const int R : factors) {
        groups /= R;
        const int turnStep = span / lanes;
        const auto kernel = R == 8   ? pass<T, 8>
                            : R == 4 ? pass<T, 4>
                            : R == 2 ? pass<T, 2>
                            : R == 3 ? pass<T, 3>
                                     : pass<T, 5>;
        if (needsDetour(R))
            (*detour++)->pass(data, spare, groups, span, turn.data(), turnStep);
        else if (R > 5 && R != 8)
            passOf(R, data, spare, groups, span, turn.data(), turnStep, length);
        else
            kernel(data, spare, groups, span, turn.data(), turnStep);
        // The result of this pass is the input of the next. With an odd number of factors the
        // result therefore ends in the array passed as `spare`.
        std::swap(data, spare);
        span *= R;
    }
    return data;
}

template <class T>
RealFourier<T>::RealFourier(int length_)
    : length(length_), fourier(paired() ? length / 2 : length), turn(turns<T>(length, paired() ? length / 4 + 1 : 0)) {}

template <class T>
Split<T> RealFourier<T>::forward(Split<T> values, Split<T> spare, int lanes) const {
    // Each pair of neighbouring real values is read as one complex number, the even one as its
    // real part, the odd one as its imaginary part.
    const Split<T> z = fourier.forward(values, spare, lanes);
    if (!paired()) return z;
    // The even and the odd values have spectra of their own, which symmetry tells apart.
    const int half = length / 2;
    for (int k = 0; k <= half / 2; k++) {
        const Split<T> low = z + ptrdiff_t(k) * lanes, high = z + ptrdiff_t(half - k) * lanes;
        // Frequency `half` of the half-length transform is the same as frequency 0, and its place
        // isn't filled yet. It gets its value below, so the arrays need room for half + 1 values
        // per lane.
        const Split<T> other = k ? high : low;
        alongRow<T>(0, lanes, [&](auto lane, int l) KX_INLINED {
            using V = decltype(lane);
            const Pair<V> a = get<V>(low + l), c = get<V>(other + l), b = {c.re, -c.im};
            const V h = all<V>(T(0.5));
            const Pair<V> w = {all<V>(turn[k].re), all<V>(turn[k].im)};
            // `even` and, before its turn, `odd` are the spectra of the two halves. For the values
            // 1, 2, 3, 4, z[0] is 4 + 6i, so even = 4 and odd = 6: frequency 0 is 10 and frequency
            // 2 is -2.
            const Pair<V> even = scaled(a + b, h), d = scaled(a - b, h), odd = Pair<V>{d.im, -d.re} * w;
            const Pair<V> last = even - odd;
            // In the middle, where k = half - k, both lines write the same place. This does no
            // harm, since both values were read before and the two results are equal up to
            // rounding.
            put(high + l, Pair<V>{last.re, -last.im});
            put(low + l, even + odd);
        });
    }
    return z;
}

template <class T>
Split<T> RealFourier<T>::inverse(Split<T> x, Split<T> spare, int lanes) const {
    if (!paired()) {
        // For length 5, values 1 and 2 give 4 and 3 as their conjugates.
        for (int k = 1; 2 * k < length; k++)  // adds the second half
            for (int l = 0; l < lanes; l++) {
                x.re[(length - k) * lanes + l] = x.re[k * lanes + l];
                x.im[(length - k) * lanes + l] = -x.im[k * lanes + l];
            }
        return fourier.inverse(x, spare, lanes);
    }
    const int half = length / 2;
    for (int k = 0; k <= half / 2; k++) {
        const Split<T> low = x + ptrdiff_t(k) * lanes, high = x + ptrdiff_t(half - k) * lanes;
        alongRow<T>(0, lanes, [&](auto lane, int l) KX_INLINED {
            using V = decltype(lane);
            const Pair<V> a = get<V>(low + l), c = get<V>(high + l), b = {c.re, -c.im};
            const Pair<V> w = {all<V>(turn[k].re), all<V>(-turn[k].im)};
            // Undoes the split of `forward` with conjugate turns, but without its factor 1/2. The
            // sums are thus twice as large, and the transform of half the length yields the values
            // times the full length, as for odd lengths. With 10 and -2 at frequencies 0 and 2,
            // z[0] becomes 8 + 12i, twice the 4 + 6i.
            const Pair<V> even = a + b, odd = timesI((a - b) * w), last = even - odd;
            put(high + l, Pair<V>{last.re, -last.im});
            put(low + l, even + odd);
        });
    }
    return fourier.inverse(x, spare, lanes);
}

// The templates are defined here and not in the header, so another T would compile elsewhere but
// fail to link.
template LargeVector<Complex<float>> turns(int, int);
template LargeVector<Complex<double>> turns(int, int);
template class Fourier<float>;
template class Fourier<double>;
template class RealFourier<float>;
template class RealFourier<double>;

}  // namespace kx
