// Means and standard deviations.
#include "core/src/numbers/tables.hpp"
#include "core/src/statistics/byte_distance.hpp"
#include "core/src/statistics/channel_sums.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

Scalar mean(InputArray _src, InputArray _mask) {
    const Mat src = _src.getMat(), mask = takeOptional(_mask);
    KX_Assert(mask.empty() || mask.type() == KX_8U);
    const int cn = src.channels();
    const SumFunc func = getSumFunc(src.depth());
    // A Scalar has room for four channels.
    KX_Assert(cn <= 4 && func != 0);
    Scalar total;
    // If the mask selects nothing, the sums are 0 and the divisor is 1, so the mean is 0 and not
    // NaN.
    const double count = std::max<size_t>(addPixels(src, mask, func, total), 1);
    for (double& sum : total.val) sum /= count;  // a product with 1 / count would miss whole numbers
    return total;
}

namespace {

using namespace simd;

// Lanes i and 2 * lanes + i of the same place: of every 16 bytes the low or the high half, as zipped.
template <class V>
void storeZipped(typename V::Lane* places, V low, V high) {
    // Zipping works within 16 bytes, so the halves have to be put back in order. With eight lanes,
    // `low` goes to places 0 to 3 and 8 to 11, `high` to 4 to 7 and 12 to 15.
    storeHalves(places, places + V::lanes, low);
    storeHalves(places + V::lanes / 2, places + V::lanes * 3 / 2, high);
}

// 8-bit values in integers, for up to 32768 pixels of as many channels as divide the period. Two periods go together:
// one instruction then adds the squares of two values of the same channel.
constexpr int period8 = 48;
// The limit on pixels keeps the squares within an int: 32768 * 255 * 255 is 2130739200, just below
// 2^31. The sums are added to what the caller passes, so that has to start at 0 for this to hold.
template <class T>
void addSquares8(const T* src, int len, int cn, int* sums, int* squares) {
    if constexpr (std::is_same_v<T, uchar>) {
        // Distances from zeros are the sums wanted here. This holds for unsigned bytes only, as
        // the magnitude of a negative value isn't the value.
        if (cn == 1) {
            *sums += static_cast<int>(byteDistance<Term::Magnitude>(src, nullptr, len));
            *squares += static_cast<int>(byteDistance<Term::Square>(src, nullptr, len));
            return;
        }
    }
    constexpr int vectors = period8 / 16, step = 2 * period8;
    const s16x16 one = splat<s16x16>(1), zero{};
    s32x8 sum[2 * vectors] = {}, square[2 * vectors] = {};
    const size_t values = size_t(len) * cn;
    // Each of the 64 steps adds two values to a 16-bit lane, so a lane reaches at most 128 * 255 =
    // 32640, below its limit of 32767.
    for (size_t done = 0; done < values; done += 64 * step) {  // before the 16-bit sums overflow
        s16x16 part[vectors] = {};
        forSteps<step>(src + done, std::min<size_t>(64 * step, values - done), [&](const T* p) {
            unrolled<vectors>([&](auto k) {
                // `a` and `b` are one period apart. As the channels divide the period, equal lanes
                // belong to the same channel and may be added together.
                const s16x16 a = loadAs<s16x16>(p + 16 * k), b = loadAs<s16x16>(p + 16 * k + period8);
                s16x16 low = a, high = b;
                pairUp(low, high);
                part[k] += a + b;
                addProducts(square[2 * k], square[2 * k + 1], low, high, low, high);
            });
        });
        // Paired with a zero and multiplied by one, each 16-bit sum becomes a 32-bit one with its
        // sign kept.
        unrolled<vectors>([&](auto k) {
            sum[2 * k] += mulAddPairs(zipLow(part[k], zero), one);
            sum[2 * k + 1] += mulAddPairs(zipHigh(part[k], zero), one);
        });
    }
    int places[period8];
    // Afterwards the places are in the order of memory again, which addPlaces needs to tell the
    // channels apart.
    for (int k = 0; k < vectors; k++) storeZipped(places + 16 * k, sum[2 * k], sum[2 * k + 1]);
    addPlaces(places, cn, sums);
    for (int k = 0; k < vectors; k++) storeZipped(places + 16 * k, square[2 * k], square[2 * k + 1]);
    addPlaces(places, cn, squares);
}

template <class T>
f64x4 loadDoubles(const T* p, int i) {
    // Eight 16-bit values are loaded at a time, and i chooses the half: i = 4 takes the upper half
    // of the first eight, i = 8 the lower half of the next. So i has to be a multiple of 4.
    if constexpr (sizeof(T) == 2) {
        const s32x8 v = loadAs<s32x8>(p + i / 8 * 8);
        return i % 8 ? toDoubleHigh(v) : toDoubleLow(v);
    } else {
        return loadAs<f64x4>(p + i);
    }
}

// Adds `len` pixels in runs of `run`, and their squares, to the sums of their channels. Each run is added up by itself
// where that counts.
template <class T>
void addSquares(const T* src, int len, int run, int cn, double* sums, double* squares) {
    constexpr size_t period = PeriodSums<f64x4>::period;
    const size_t values = size_t(len) * cn, runValues = size_t(run) * cn;
    const T* const end = src + values;
    if constexpr (sizeof(T) == 1) {
        // Bytes are summed in integers, which is exact, so the runs don't matter here. Numbers of
        // channels that don't divide the period, such as 5, go to the plain loop at the end.
        if (period8 % cn == 0) {
            // Blocks of 32768 pixels are what addSquares8 can take before an int overflows. Each
            // starts from zeros and is then added to the doubles.
            for (int done = 0; done < len; done += 32768) {
                int sum[period8] = {}, square[period8] = {};
                addSquares8(src + size_t(done) * cn, std::min(32768, len - done), cn, sum, square);
                for (int c = 0; c < cn; c++) {
                    sums[c] += sum[c];
                    squares[c] += square[c];
                }
            }
            return;
        }
    } else if (period % cn == 0) {
        // Each run still has a sum of its own, which then joins the total of its channel.
        if (runValues <= period) {  // a vector would hold a single value of each place
            for (int c = 0; c < cn; c++) {
                double total = sums[c], totalSquares = squares[c];
                for (const T* p = src + c; p < end; p += runValues) {
                    double sum = 0, square = 0;
                    for (size_t i = 0; i < runValues; i += cn) {
                        const double v = p[i];
                        sum += v;
                        square += v * v;
                    }
                    total += sum;
                    totalSquares += square;
                }
                sums[c] = total;
                squares[c] = totalSquares;
            }
            return;
        }
        // The partial sums start at zero for each run and join the totals at its end. Rounding
        // thus depends on `run`, not on how many runs one call is given.
        for (; src < end; src += runValues) {
            PeriodSums<f64x4> sum, square;
            forSteps<period>(src, runValues, [&](const T* p) {
                unrolled<sum.vectors>([&](auto k) {
                    const f64x4 v = loadDoubles(p, k * 4);
                    sum.part[k] += v;
                    square.part[k] += v * v;
                });
            });
            sum.addTo(sums, cn);
            square.addTo(squares, cn);
        }
        return;
    }
    for (; src < end; src += cn)
        for (int c = 0; c < cn; c++) {
            const double v = src[c];
            sums[c] += v;
            squares[c] += v * v;
        }
}

// The same under a mask. Returns how many pixels took part.
using SumSqrFunc = int (*)(const uchar* src, const uchar* mask, double* sums, double* squares, int len, int run,
                           int cn);

template <class T>
int sumSqr(const uchar* src, const uchar* mask, double* sums, double* squares, int len, int run, int cn) {
    return forSelected(src, mask, len, cn * sizeof(T), [&](const uchar* p, int n) {
        // A selected stretch can be shorter than a run, so the run is cut to its length.
        addSquares(reinterpret_cast<const T*>(p), n, std::min(run, n), cn, sums, squares);
    });
}

constexpr auto sumSqrTab = byDepth([]<class T>() -> SumSqrFunc { return sumSqr<T>; });

// Adds up the differences of all pixels from the first one that takes part, and their squares.
void addDifferences(const Mat& src, const Mat& mask, double* sums, double* squares) {
    constexpr int most = 2048;  // values at a time
    double values[most], first[most];
    const int cn = src.channels();
    const BinaryFunc widen = getConvertFunc(src.depth(), KX_64F);
    // `first` repeats one pixel, and needs no more places than there are values in all.
    const int places = static_cast<int>(std::min<size_t>(most, src.total() * cn));
    bool isFound = false;
    forJoinedRuns(
        most / cn, most,
        [&](auto p, int len, int run) {
            uchar* const bytes = reinterpret_cast<uchar*>(values);
            widen(p[0], 0, nullptr, 0, bytes, 0, len * cn, 1, nullptr);
            // The reference has to be found before anything is subtracted, and stays the same for
            // all later runs, since sums of differences from different pixels can't be combined.
            if (!isFound) {
                int at = 0;
                while (p[1] && at < len && !p[1][at]) at++;
                // Nothing of this run takes part. This leaves the lambda only, and the next run
                // goes on looking.
                if (at == len) return;
                isFound = true;
                // A copy is needed, because the next loop changes `values` in place, the reference
                // pixel included.
                for (int i = 0; i < places; i++) first[i] = values[at * cn + i % cn];
            }
            for (int i = 0; i < len * cn; i++) values[i] -= first[i];
            sumSqr<double>(bytes, p[1], sums, squares, len, run, cn);
        },
        src, mask);
}

// Nothing is lost here of sums that are exact.
double varianceOf(double sum, double squares, double count) {
    // The second fma is what rounding took from sum * sum, and is put right in the result. For the
    // differences 0, 1, 2 the sum is 3, the squares are 5 and the count is 3: (15 - 9) / 9 = 2/3.
    // The count must not be 0.
    const double squaredSum = sum * sum;
    return (std::fma(squares, count, -squaredSum) - std::fma(sum, sum, -squaredSum)) / (count * count);
}

// Writes one value a channel into a row or a column; what room is left is filled with zeros.
void writeChannels(const double* values, int cn, OutputArray _dst) {
    if (!_dst.needed()) return;
    // An output of fixed size is taken as it is, and may be longer than the number of channels.
    if (!_dst.fixedSize()) _dst.create(cn, 1, KX_64F, -1, true);
    Mat dst = _dst.getMat();
    const int dcn = static_cast<int>(dst.total());
    KX_CheckIn("meanStdDev", dst.type() == KX_64F && (dst.cols == 1 || dst.rows == 1) && dcn >= cn,
               "dst.type() == KX_64F && dst.isContinuous() && (dst.cols == 1 || dst.rows == 1) && dcn >= cn");
    for (int i = 0; i < dcn; i++) dst.at<double>(i) = i < cn ? values[i] : 0;
}

}  // namespace

template <class T, class Sum, class Square>
int SumSqr_SIMD<T, Sum, Square>::operator()(const T* src, const uchar* mask, Sum* sums, Square* squares, int len,
                                            int cn) const {
    // A result of 0 says that nothing was added and the caller has to do all the pixels. Otherwise
    // `len` is under the limit of addSquares8, as it isn't split here.
    if (mask || (cn != 1 && cn != 2 && cn != 4)) return 0;
    addSquares8(src, len, cn, sums, squares);
    return len;
}
template struct SumSqr_SIMD<uchar, int, int>;
template struct SumSqr_SIMD<schar, int, int>;

void meanStdDev(InputArray _src, OutputArray _mean, OutputArray _sdv, InputArray _mask) {
    KX_Assert(!_src.empty());
    KX_Assert(_mask.empty() || _mask.type() == KX_8UC1);
    const Mat src = _src.getMat(), mask = takeOptional(_mask);
    const SumSqrFunc func = sumSqrTab[src.depth()];
    KX_Assert(func != 0);

    const int cn = src.channels();
    // One buffer for both: the sums of the channels, then their squares. In the end it holds the
    // means and the deviations.
    AutoBuffer<double> buffer(2 * cn);
    double *const sums = buffer.data(), *const squares = sums + cn;
    std::fill_n(sums, 2 * cn, 0.0);
    size_t count = 0;
    forJoinedRuns(
        INT_MAX, INT_MAX, [&](auto p, int len, int run) { count += func(p[0], p[1], sums, squares, len, run, cn); },
        src, mask);

    // With no pixel selected this divides 0 by 1, so mean and deviation are 0.
    const double divisor = std::max<size_t>(count, 1);
    std::vector<double> differences;
    for (int c = 0; c < cn; c++) {
        const double mean = sums[c] / divisor;
        double variance = squares[c] / divisor - mean * mean;
        // The variance is then a small difference of two large numbers: values near 1e9 that
        // differ by a few units have squares near 1e18, beyond what a double holds exactly. With
        // mean and variance both 0 the test fails, so a count of 0 doesn't get to varianceOf.
        if (variance < 1e-6 * mean * mean) {  // most of its digits are lost
            // Sums of integers are exact in a double below 2^53. Checking the squares is enough,
            // as no integer is larger in magnitude than its square.
            const bool isExact = src.depth() <= KX_32S && squares[c] < 0x1p53;
            // The second pass over the pixels does all channels at once, so it runs at most once,
            // for the first channel that needs it. A shift by a constant doesn't change the
            // variance, but makes the numbers small.
            if (!isExact && differences.empty()) {
                differences.resize(2 * cn);
                addDifferences(src, mask, &differences[0], &differences[cn]);
            }
            variance = isExact ? varianceOf(sums[c], squares[c], count)
                               : varianceOf(differences[c], differences[cn + c], count);
        }
        sums[c] = mean;
        // Rounding can leave a variance just below 0, whose root would be NaN. A variance that is
        // NaN already stays so, due to the order of the arguments.
        squares[c] = std::sqrt(std::max(variance, 0.0));
    }
    writeChannels(sums, cn, _mean);
    writeChannels(squares, cn, _sdv);
}

}  // namespace kx
