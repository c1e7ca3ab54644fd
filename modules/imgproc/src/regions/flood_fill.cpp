// Filling a region from a seed, run by run. A stack holds the runs whose neighbours above and below are still to be
// looked at. What belongs to the region is tested for a vector of pixels at once.
#include <bit>
#include <cfloat>

#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/drawing/ink.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/regions.hpp"

namespace kx {

namespace {

// Both column ranges include their ends, so a run has right - left + 1 pixels, and right = left -
// 1 makes an empty one. fill() uses such an empty range for the seed, which was found through no
// other run.
struct Run {
    int y, left, right;
    int fromLeft, fromRight;  // the run in the neighbouring row through which this one was found
    int dir;                  // where that row is: 1 below, -1 above
};

// The bounding box and the number of pixels. The count has 64 bits, as fill() adds up whole runs;
// floodFill() narrows it at the end.
struct Filled {
    Rect rect;
    int64_t area = 0;
};

// A bit for each of 32 lanes from `first` to `last`.
uint32_t between(int first, int last) {
    // After clamping, both shifts lie in 0..31, where they are defined; a range wholly outside the
    // lanes gives 0. For 2 to 4, ~0u >> 27 is 0b11111 and ~0u << 2 clears the lowest two bits,
    // which leaves 0b11100.
    first = std::max(first, 0);
    last = std::min(last, 31);
    return first > last ? 0 : ~0u >> (31 - last) & ~0u << first;
}

// Searches along a row. `test(x)` tells whether a pixel passes, `lanes(x)` has a bit for each of N pixels from x on; it
// may read one more pixel on either side.
template <int N, class Field>
int findFirst(const Field& field, int x, int end, bool wanted) {
    // Column 0 is tested alone because lanes(0) might read the pixel before the row. For the same
    // reason the vector loop stops while x + N is still below `end`, and single tests do the rest.
    if (x == 0 && x < end && field.test(x++) == wanted) return 0;
    if constexpr (N > 1)
        for (; x + N < end; x += N)
            if (const uint32_t hits = (field.lanes(x) ^ (wanted ? 0 : ~0u)) & between(0, N - 1))
                return x + std::countr_zero(hits);
    while (x < end && field.test(x) != wanted) x++;
    // A result of `end` means that no pixel was found. take() relies on it: when all pixels up to
    // the image's edge pass, the run ends at end - 1.
    return std::min(x, end);
}

// The last pixel before x that fails, or -1.
template <int N, class Field>
int findEndLeft(const Field& field, int x) {
    // With x > N the block starts at column 1 or later, so its left neighbour can be read. The
    // block's bits are moved to the top, where the leading zeros count the passing pixels next to
    // x. For N = 8 and x = 20 the block is 12..19; if 17 is the last to fail, bit 5 moves to 29,
    // two zeros lead, and 20 - 1 - 2 gives 17.
    if constexpr (N > 1)
        for (; x > N; x -= N)
            if (const uint32_t hits = ~field.lanes(x - N) & between(0, N - 1))
                return x - 1 - std::countl_zero(hits << (32 - N));
    while (x > 0 && field.test(x - 1)) x--;
    return x - 1;
}

// Pixels that equal the seed. They are painted at once, which tells them from those still to come.
template <class T, int cn>
class EqualPixels {
public:
    static constexpr int N = cn == 1 ? 32 / sizeof(T) : 1;

    // The seed's value is copied, as take() soon paints over the seed itself. The ink must differ
    // from this value: painted pixels would otherwise still pass the test, and fill() would find
    // the same runs again and again.
    EqualPixels(Mat& image, Point seed, const Ink& ink) : image_(image), ink_(ink) {
        std::copy_n(image.ptr<T>(seed.y) + ptrdiff_t(seed.x) * cn, cn, value_);
    }

    bool test(int x) const {
        const T* const p = row_ + ptrdiff_t(x) * cn;
        for (int c = 0; c < cn; c++)
            if (p[c] != value_[c]) return false;
        return true;
    }
    uint32_t lanes(int x) const {
        using V = simd::Vec<T>;
        return bits(simd::load<V>(row_ + x) == simd::splat<V>(value_[0]));
    }

    void enter(int y, const Run&) { row_ = image_.ptr<T>(y); }
    int findNext(int x, int end) const { return findFirst<N>(*this, x, end, true); }
    // Pixel x is taken as passing without a test; the searches start on either side of it. Both
    // ends must be known before the ink goes in, since painting changes what test() sees.
    std::pair<int, int> take(int x) {
        const int left = findEndLeft<N>(*this, x) + 1, right = findFirst<N>(*this, x + 1, image_.cols, false) - 1;
        ink_.fill(reinterpret_cast<uchar*>(row_ + ptrdiff_t(left) * cn), right - left + 1);
        return {left, right};
    }
    void leave(const Run&) {}

private:
    Mat& image_;
    const Ink& ink_;
    T value_[cn];
    T* row_ = nullptr;
};

// How far a value may lie from another one. Rounded to floats, 0.2 and 0.3 lie farther apart than 0.1.
template <class T>
class Tolerance {
public:
    Tolerance() = default;
    // Both limits are expected to be non-negative, which floodFill() checks. The integer branches
    // depend on it where they treat the limits as unsigned.
    Tolerance(double below, double above) : below_(convert(below)), above_(convert(above)) {}

    bool operator()(T a, T b) const {
        if constexpr (std::is_same_v<T, float>) {
            const float d = a - b;
            if (d >= -below_ && d <= above_) return true;
            // The slack grows with the larger value but is capped by the tolerance, so a tolerance
            // of 0 still asks for equality. For 0.3 and 0.2, d is about 0.100000009 and the limit
            // about 0.100000001; a rounding of about 0.000000036 lets the pair pass.
            const float rounding = std::max(std::abs(a), std::abs(b)) * FLT_EPSILON;
            return d + std::min(rounding, below_) >= -below_ && d - std::min(rounding, above_) <= above_;
        } else {
            // The difference of two ints can need 33 bits, so it is taken in 64.
            const int64_t d = int64_t(a) - b;
            return d >= -int64_t(below_) && d <= above_;
        }
    }
    uint32_t operator()(simd::Vec<T> a, simd::Vec<T> b) const {
        using V = simd::Vec<T>;
        const V below = simd::splat<V>(below_), above = simd::splat<V>(above_);
        if constexpr (std::is_same_v<T, float>) {
            const V d = a - b;
            const uint32_t near = bits((d >= -below) & (d <= above));
            // 255 stands for all eight lanes passing; the costlier test with rounding could add
            // nothing.
            if (near == 255) return near;
            const V rounding = max(abs(a), abs(b)) * simd::splat<V>(FLT_EPSILON);
            return near | bits((d + min(rounding, below) >= -below) & (d - min(rounding, above) <= above));
        } else if constexpr (std::is_same_v<T, uchar>) {
            // Instead of a difference, the limits around b are compared with a. Saturation keeps
            // them in range: for b = 250 and above = 10 the upper limit is 255, while a wrapped
            // sum of 4 would turn away a = 255.
            return bits((max(a, subSaturated(b, below)) == a) & (min(a, addSaturated(b, above)) == a));
        } else {  // the differences fit unsigned lanes
            using U = simd::u32x8;
            // One of the two differences wraps around, and the select picks the other. For a =
            // 2000000000 and b = -2000000000, `up` is 4000000000, too much for a signed lane but
            // exact in an unsigned one.
            const U up = simd::as<U>(a) - simd::as<U>(b), down = simd::as<U>(b) - simd::as<U>(a);
            return bits(select(a >= b, simd::as<V>(up <= simd::as<U>(above)), simd::as<V>(down <= simd::as<U>(below))));
        }
    }

private:
    static T convert(double v) {
        // Integer differences are whole numbers, so rounding down changes no outcome: a tolerance
        // of 2.7 accepts the same pixels as 2. For bytes, anything above 255 becomes 255, which
        // accepts all differences.
        if constexpr (std::is_same_v<T, float>)
            return static_cast<float>(v);
        else
            return saturate_cast<T>(std::floor(v));
    }
    T below_, above_;
};

// Pixels that differ little from the seed, or from the neighbour through which they are reached. The mask tells where
// the region may go, and is marked there; the image is painted when nothing is compared with the old values any more.
template <class T, int cn>
class SimilarPixels {
public:
    static constexpr int N = cn == 1 ? 32 / sizeof(T) : 1;

    // Bits 8 to 15 of the flags hold the value to mark with. Zero is replaced by 1, because a mark
    // of 0 would leave the pixels free and they would be found again.
    SimilarPixels(Mat& image, Mat& mask, Point seed, const Ink& ink, const Scalar& below, const Scalar& above,
                  int flags)
        : image_(image),
          mask_(mask),
          ink_(ink),
          fixed_(flags & FILL_FIXED_RANGE),
          paints_(!(flags & FILL_MASK_ONLY)),
          reach_((flags & 255) == 8),
          mark_(flags >> 8 & 255 ? flags >> 8 & 255 : 1) {
        for (int c = 0; c < cn; c++) within_[c] = Tolerance<T>(below[c], above[c]);
        std::copy_n(image.ptr<T>(seed.y) + ptrdiff_t(seed.x) * cn, cn, value_);
    }

    // Must be called before findNext() and take(), which work on the row set here. The mask has a
    // rim of one pixel, so the added 1 in both directions lets free_[x] belong to the image's
    // column x.
    void enter(int y, const Run& from) {
        row_ = image_.ptr<T>(y);
        free_ = mask_.ptr(y + 1) + 1;
        from_ = image_.ptr<T>(from.y);
        fromLeft_ = from.left;
        fromRight_ = from.right;
    }
    int findNext(int x, int end) const { return findFirst<N>(Reached<0>{*this}, x, end, true); }
    // Each direction compares a pixel with the neighbour nearer to x, which has just been
    // accepted. Marking waits until both ends are found, as the searches look for free pixels.
    std::pair<int, int> take(int x) {
        const int left = findEndLeft<N>(Reached<1>{*this}, x) + 1;
        const int right = findFirst<N>(Reached<-1>{*this}, x + 1, image_.cols, false) - 1;
        std::memset(free_ + left, mark_, right - left + 1);
        return {left, right};
    }
    // fill() calls this after both neighbouring rows have been searched, since fromRun() compares
    // their pixels with this run's old values. Runs still on the stack are marked in the mask but
    // not painted yet.
    void leave(const Run& run) {
        if (paints_) ink_.fill(image_.ptr(run.y) + ptrdiff_t(run.left) * ink_.size(), run.right - run.left + 1);
    }

private:
    using V = simd::Vec<T>;

    bool within(int x, const T* other) const {
        const T* const p = row_ + ptrdiff_t(x) * cn;
        for (int c = 0; c < cn; c++)
            if (!within_[c](p[c], other[c])) return false;
        return true;
    }
    bool free(int x) const { return free_[x] == 0; }
    // The mask has one byte per pixel, but the result needs a bit per lane of T: for int and
    // float, eight bytes are widened to eight lanes so that the bits line up with those of the
    // comparisons.
    uint32_t freeLanes(int x) const {
        using Wide = std::conditional_t<sizeof(T) == 1, simd::u8x32, simd::s32x8>;
        return bits(simd::loadAs<Wide>(free_ + x) == Wide{});
    }
    bool likeSeed(int x) const { return within(x, value_); }
    uint32_t likeSeedLanes(int x) const { return within_[0](simd::load<V>(row_ + x), simd::splat<V>(value_[0])); }

    // From the run that is being left, by an edge or, with 8 neighbours, a corner.
    bool fromRun(int x) const {
        for (int k = x - reach_; k <= x + reach_; k++)
            if (k >= fromLeft_ && k <= fromRight_ && within(x, from_ + ptrdiff_t(k) * cn)) return true;
        return false;
    }
    // Does fromRun() for N pixels: each k shifts the other row by one step, and lane i then meets
    // its column k + i. The bits are limited to the run's columns; for a run of 10..12 and k = 8
    // these are lanes 2 to 4.
    uint32_t fromRunLanes(int x) const {
        const V v = simd::load<V>(row_ + x);
        uint32_t result = 0;
        for (int k = x - reach_; k <= x + reach_; k++)
            result |= within_[0](v, simd::load<V>(from_ + k)) & between(fromLeft_ - k, fromRight_ - k);
        return result;
    }

    // The pixels that the region reaches: from the run that is being left, or from their neighbour at `side`. On the
    // way to the left this is the only one, as it starts at the first pixel that the run reaches.
    template <int side>
    struct Reached {
        bool test(int x) const {
            if (!f.free(x)) return false;
            if (f.fixed_) return f.likeSeed(x);
            return (side != 0 && f.within(x, f.row_ + ptrdiff_t(x + side) * cn)) || (side != 1 && f.fromRun(x));
        }
        // A lane is compared with its side neighbour even if that one turns out not to belong.
        // This does no harm, as take() stops at the first failing lane and ignores what lies
        // beyond it.
        uint32_t lanes(int x) const {
            if (f.fixed_) return f.freeLanes(x) & f.likeSeedLanes(x);
            uint32_t like = side != 1 ? f.fromRunLanes(x) : 0;
            if (side != 0) like |= f.within_[0](simd::load<V>(f.row_ + x), simd::load<V>(f.row_ + x + side));
            return f.freeLanes(x) & like;
        }
        const SimilarPixels& f;
    };

    Mat &image_, &mask_;
    const Ink& ink_;
    const bool fixed_, paints_;
    const int reach_, mark_;
    Tolerance<T> within_[cn];
    T value_[cn];
    const T *row_ = nullptr, *from_ = nullptr;
    uchar* free_ = nullptr;
    int fromLeft_ = 0, fromRight_ = 0;
};

// Calls the field in a fixed order: enter() for a row, then findNext() and take() along it, and
// leave() once a run's neighbours are done. As take() paints or marks at once, no pixel gets onto
// the stack twice, which also ends the loop.
template <class Field>
Filled fill(Field field, Size size, Point seed, int connectivity) {
    const int reach = connectivity == 8;
    int left = seed.x, right = seed.x, top = seed.y, bottom = seed.y;
    Filled filled;
    std::vector<Run> stack;
    const auto take = [&](int y, int x, const Run& from, int dir) {
        const auto [first, last] = field.take(x);
        stack.push_back({y, first, last, from.left, from.right, dir});
        left = std::min(left, first);
        right = std::max(right, last);
        return last;
    };
    // An empty run in the seed's own row: it gives enter() a row that can be read, while no column
    // lies in it, so the seed's run grows from the seed alone.
    const Run nowhere = {seed.y, seed.x + 1, seed.x, 0, 0, 0};
    field.enter(seed.y, nowhere);
    take(seed.y, seed.x, nowhere, 1);
    stack[0].fromLeft = stack[0].right + 1;  // so that both neighbouring rows are searched in full
    stack[0].fromRight = stack[0].right;

    while (!stack.empty()) {
        // A copy, because the searches below push onto the stack and may move its elements.
        const Run run = stack.back();
        stack.pop_back();
        filled.area += run.right - run.left + 1;
        top = std::min(top, run.y);
        bottom = std::max(bottom, run.y);
        const auto search = [&](int dir, int first, int last) {
            const int y = run.y + dir, end = std::min(last + 1, size.width);
            if (y < 0 || y >= size.height) return;
            field.enter(y, run);
            for (int x = std::max(first, 0); x < end;) {
                x = field.findNext(x, end);
                // The pixel at last + 1 has just failed or lies outside the image, so the search
                // goes on one further.
                if (x < end) x = take(y, x, run, -dir) + 2;
            }
        };
        // The row on the far side is searched in full. In the row it came from, the columns
        // fromLeft to fromRight already belong to the region and are left out: a run of 3..20
        // found through 8..10 searches 3..7 and 11..20 there with 4 neighbours. With 8, the outer
        // ends reach one column further for the corners.
        search(-run.dir, run.left - reach, run.right + reach);
        search(run.dir, run.left - reach, run.fromLeft - 1);
        search(run.dir, run.fromRight + 1, run.right + reach);
        field.leave(run);
    }
    filled.rect = Rect(left, top, right - left + 1, bottom - top + 1);
    return filled;
}

// Compares as T rather than byte by byte, so that 0.0 and -0.0 count as equal, just as in
// EqualPixels.
template <class T, int cn>
bool equals(const uchar* pixel, const Ink& ink) {
    T a[cn], b[cn];
    std::memcpy(a, pixel, sizeof a);
    std::memcpy(b, ink.bytes(), sizeof b);
    return std::equal(a, a + cn, b);
}

// The functions for one pixel type, chosen at run time through kernelTable.
struct Kernels {
    bool (*equals)(const uchar* pixel, const Ink& ink);
    Filled (*fillEqual)(Mat& image, Point seed, const Ink& ink, int connectivity);
    Filled (*fillSimilar)(Mat& image, Mat& mask, Point seed, const Ink& ink, const Scalar& below, const Scalar& above,
                          int flags);
};
template <class T, int cn>
constexpr Kernels kernels = {
    equals<T, cn>,
    [](Mat& image, Point seed, const Ink& ink, int connectivity) {
        return fill(EqualPixels<T, cn>(image, seed, ink), image.size(), seed, connectivity);
    },
    [](Mat& image, Mat& mask, Point seed, const Ink& ink, const Scalar& below, const Scalar& above, int flags) {
        return fill(SimilarPixels<T, cn>(image, mask, seed, ink, below, above, flags), image.size(), seed, flags & 255);
    }};

// Of 1 and of 3 channels.
constexpr auto kernelTable = byTypes<uchar, int, float>([]<class T>() {
    return std::array{&kernels<T, 1>, &kernels<T, 3>};
});

}  // namespace

int floodFill(InputOutputArray _image, InputOutputArray _mask, Point seedPoint, Scalar newVal, Rect* rect,
              Scalar lo_diff, Scalar up_diff, int flags) {
    // Cleared first, so that a caller whose seed is already masked gets an empty rectangle.
    if (rect) *rect = Rect();
    Mat image = _image.getMat(), mask;
    if (!_mask.empty()) mask = _mask.getMat();
    const int cn = image.channels(), connectivity = flags & 255;
    KX_Require(cn == 1 || cn == 3, Error::BadArgument, "Number of channels in input image must be 1 or 3");
    KX_Require(connectivity == 0 || connectivity == 4 || connectivity == 8, Error::BadFlag,
               "Connectivity must be 4, 0(=4) or 8");
    // The fast way needs no mask, but it has to paint to remember where it has been. It is
    // therefore ruled out by a mask, by FILL_MASK_ONLY and by a tolerance in any channel.
    bool exact = mask.empty() && !(flags & FILL_MASK_ONLY);
    for (int c = 0; c < cn; c++) {
        KX_Require(!(lo_diff[c] < 0) && !(up_diff[c] < 0), Error::BadArgument,
                   "lo_diff and up_diff must be non-negative");
        exact = exact && lo_diff[c] < DBL_EPSILON && up_diff[c] < DBL_EPSILON;
    }
    KX_Assert(image.dims <= 2);
    KX_Require(seedPoint.x >= 0 && seedPoint.x < image.cols && seedPoint.y >= 0 && seedPoint.y < image.rows,
               Error::OutOfRange, "Seed point is outside of image");
    const Size size = image.size();
    if (!mask.empty()) {
        KX_Check(mask.rows == size.height + 2 && mask.cols == size.width + 2,
                 "mask.rows == size.height+2 && mask.cols == size.width+2");
        KX_Assert(mask.type() == KX_8U);
    }
    const Kernels* const kernels = kernelTable[image.depth()][cn == 3];
    KX_Require(kernels, Error::UnsupportedFormat, "");

    const Ink ink(image, newVal);
    Filled filled;
    // If the seed already has the new colour, painting would not set visited pixels apart, so the
    // fill goes through a mask and still finds the area and rectangle.
    if (exact && !kernels->equals(image.ptr(seedPoint.y) + ptrdiff_t(seedPoint.x) * ink.size(), ink)) {
        filled = kernels->fillEqual(image, seedPoint, ink, connectivity);
    } else {
        if (mask.empty()) mask = Mat(size.height + 2, size.width + 2, KX_8U, Scalar(0));
        // The rim is written in a caller's mask too, even when the seed turns out to be masked.
        std::memset(mask.ptr(0), 1, mask.cols);
        std::memset(mask.ptr(mask.rows - 1), 1, mask.cols);
        for (int y = 1; y < mask.rows - 1; y++) mask.ptr(y)[0] = mask.ptr(y)[mask.cols - 1] = 1;
        if (mask.ptr(seedPoint.y + 1)[seedPoint.x + 1]) return 0;
        filled = kernels->fillSimilar(image, mask, seedPoint, ink, lo_diff, up_diff, flags);
    }
    if (rect) *rect = filled.rect;
    // A larger area than an int can hold is reported as the largest int.
    return saturate_cast<int>(filled.area);
}

int floodFill(InputOutputArray image, Point seedPoint, Scalar newVal, Rect* rect, Scalar lo_diff, Scalar up_diff,
              int flags) {
    // An empty mask leaves the fast way open. Where marks are needed, they go into a temporary
    // mask that the caller does not see; with FILL_MASK_ONLY the results are then just the area
    // and the rectangle.
    Mat none;
    return floodFill(image, none, seedPoint, newVal, rect, lo_diff, up_diff, flags);
}

}  // namespace kx
