// Filling in what a mask marks, from its border inwards.
//
// A front starts at the known pixels beside the mask and moves on by one pixel in one unit of time. A pixel is filled
// when the front reaches it, from all pixels within the radius that are known by then. Rounded values feed the next
// ones, so the order of pixels, and of every sum, is part of the result.
//
// What a pixel contributes to others, its value and gradients, is kept in planes of floats and renewed only where a
// neighbour has been filled. They and all others have a margin as wide as the radius, and the same pitch.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/morphology.hpp"
#include "kestrix2/photo/retouching.hpp"

namespace kx {

namespace {

using namespace simd;

// What is known of a pixel.
enum State : uchar {
    known = 0,
    missing = 1,  // still to be reached
    beyond = 2    // outside of the image, where the front sees known pixels and the sums none
};

constexpr float never = 1e6f;
constexpr int lanes = f32x8::lanes;

struct Planes {
    int rows, cols, margin;
    ptrdiff_t pitch;

    Planes(Size size, int margin_)
        : rows(size.height), cols(size.width), margin(margin_), pitch(cols + 2 * ptrdiff_t(margin) + lanes) {}

    ptrdiff_t at(int y, int x) const { return (y + margin) * pitch + x + margin; }
    template <class T>
    Mat_<T> make() const {
        return Mat_<T>(rows + 2 * margin, static_cast<int>(pitch));
    }
    template <class T>
    Mat imageOf(Mat_<T>& plane) const {
        return plane(Rect(margin, margin, cols, rows));
    }
};

// The places that the front has reached: the earliest comes first, and of equal ones that which was there first.
//
// A place is reached at least 0.7 and at most 1 after the one that the front came from, so the places lie in a few
// drawers by time, each of which is complete, and sorted, when it is opened.
class Front {
public:
    bool empty() const { return count_ == 0; }

    void push(ptrdiff_t place, float time) {
        LargeVector<Entry>& drawer = drawers_[static_cast<unsigned>(time * perUnit) % size];
        drawer.push_back({uint64_t(std::bit_cast<uint32_t>(time)) << 32 | drawer.size(), place});
        count_++;
    }

    ptrdiff_t pop() {
        while (next_ == drawers_[open_].size()) {
            drawers_[open_].clear();
            open_ = (open_ + 1) % size;
            next_ = 0;
            std::sort(drawers_[open_].begin(), drawers_[open_].end());
        }
        count_--;
        return drawers_[open_][next_++].place;
    }

private:
    struct Entry {
        uint64_t order;  // the time, whose bits grow with it, and the number in the drawer
        ptrdiff_t place;
        bool operator<(const Entry& b) const { return order < b.order; }
    };
    static constexpr unsigned perUnit = 16, size = 32;
    LargeVector<Entry> drawers_[size];
    unsigned open_ = 0;  // where the front starts, all at the time 0
    size_t next_ = 0, count_ = 0;
};

// When the front arrives at a place, by two of its neighbours and by all four.
float arrival(const float* time, const uchar* state, ptrdiff_t p, ptrdiff_t q) {
    const double a = time[p], b = time[q];
    const bool isFirstMissing = state[p] == missing;
    if (isFirstMissing != (state[q] == missing)) return static_cast<float>(1 + (isFirstMissing ? b : a));
    if (isFirstMissing || std::abs(a - b) >= 1) return static_cast<float>(1 + std::min(a, b));
    return static_cast<float>((a + b + std::sqrt(2 - (a - b) * (a - b))) * 0.5);
}
float arrival(const float* time, const uchar* state, ptrdiff_t place, const Planes& planes) {
    const ptrdiff_t up = place - planes.pitch, down = place + planes.pitch, left = place - 1, right = place + 1;
    return std::min(std::min(arrival(time, state, up, left), arrival(time, state, down, left)),
                    std::min(arrival(time, state, up, right), arrival(time, state, down, right)));
}

// Lets the front go through all missing places. `reach` is called for each and makes it known.
template <class F>
void march(Front& front, const Planes& planes, float* time, const uchar* state, F reach) {
    while (!front.empty()) {
        const ptrdiff_t from = front.pop();
        for (const ptrdiff_t step : {-planes.pitch, ptrdiff_t(-1), planes.pitch, ptrdiff_t(1)}) {
            const ptrdiff_t place = from + step;
            if (state[place] != missing) continue;
            time[place] = arrival(time, state, place, planes);
            reach(place);
            front.push(place, time[place]);
        }
    }
}

template <class T, int cn, int method>
class Filler {
public:
    Filler(Mat& image, const Planes& planes, uchar* state, float* time)
        : image_(image), planes_(planes), state_(state), time_(time) {
        for (Channel& c : channels_) c = {planes.make<float>(), planes.make<float>(), planes.make<float>()};
        const int r = planes.margin;
        for (int y = -r; y <= r; y++) {
            WindowRow row{y, static_cast<int>(std::sqrt(r * r - y * y)), {}};
            row.weights.resize(2 * row.reach + lanes);
            for (int x = -row.reach; x <= row.reach; x++) {
                const auto square = static_cast<float>(x * x + y * y);
                if (square > 0)
                    row.weights[x + row.reach] =
                        method == INPAINT_TELEA ? 1 / (square * std::sqrt(square)) : 1 / (square * square + 1);
            }
            window_.push_back(std::move(row));
        }
    }

    // `near` marks the pixels within the radius of missing ones.
    void run(Front& front, const Mat& near) {
        for (int y = 0; y < image_.rows; y++)
            for (int x = 0; x < image_.cols; x++)
                if (near.at<uchar>(y, x)) renew(y, x);
        march(front, planes_, time_, state_, [&](ptrdiff_t place) {
            const int y = static_cast<int>(place / planes_.pitch) - planes_.margin;
            const int x = static_cast<int>(place % planes_.pitch) - planes_.margin;
            T* const pixel = image_.ptr<T>(y) + x * cn;
            method == INPAINT_TELEA ? continueColors(place, pixel) : continueLines(place, pixel);
            state_[place] = known;
            for (int i = std::max(y - 1, 0); i <= std::min(y + 1, image_.rows - 1); i++)
                for (int j = std::max(x - 1, 0); j <= std::min(x + 1, image_.cols - 1); j++) renew(i, j);
        });
    }

private:
    // What others see of a pixel.
    struct Channel {
        Mat_<float> value, across, down;  // the differences to its neighbours, from left to right and downwards
    };
    // The part of a circle in a row. Only the centre has no weight.
    struct WindowRow {
        int y, reach;
        std::vector<float> weights;
    };

    // Pixels of the first and the last row and column borrow from those beside them, unless these are missing.
    void renew(int y, int x) {
        constexpr bool lines = method == INPAINT_NS;
        const int top = std::max(y, 1), left = std::max(x, 1);
        const int bottom = std::min(y, image_.rows - 2), right = std::min(x, image_.cols - 2);
        const ptrdiff_t place = planes_.at(y, x);
        const auto difference = [&](ptrdiff_t step, float before, float first, float last, float after) {
            const bool fromHere = state_[place - step] == missing, upToHere = state_[place + step] == missing;
            if (fromHere && upToHere) return 0.f;
            const float forward = after - first, backward = last - before;
            if (lines) return (upToHere ? backward : forward) + (fromHere ? forward : backward);
            const float slope = fromHere ? forward : upToHere ? backward : (after - before) / 2;
            return std::is_integral_v<T> || std::abs(slope) < 1e30f ? slope : 0;  // infinite ones lead nowhere
        };
        const T* const pixel = image_.ptr<T>(y) + x * cn;
        const auto at = [&](int i, int j) {
            return state_[planes_.at(i, j)] == known ? image_.ptr<T>(i) + j * cn : pixel;
        };
        const T *const value = at(top, left), *const next = lines ? value : at(top, right);
        const T *const before = at(top, left - 1), *const after = at(top, right + 1);
        const T *const above = at(top - 1, left), *const lower = at(bottom, left), *const below = at(bottom + 1, left);
        for (int c = 0; c < cn; c++) {
            Channel& channel = channels_[c];
            channel.value.template ptr<float>()[place] = value[c];
            channel.across.template ptr<float>()[place] = difference(1, before[c], value[c], next[c], after[c]);
            channel.down.template ptr<float>()[place] =
                difference(planes_.pitch, above[c], (lines ? lower : value)[c], lower[c], below[c]);
        }
    }

    // Calls f for the window around a place, in the order of its pixels, by vectors: with the place of the first one,
    // the distances from the centre, the weights, and a mask of those that count; and then how many there are.
    template <class F>
    KX_SIMD_INLINE void forWindow(ptrdiff_t centre, F f) const {
        const f32x8 steps = f32x8{{0, 1, 2, 3, 4, 5, 6, 7}};
        for (const WindowRow& row : window_)
            for (int i = 0; i <= 2 * row.reach; i += lanes) {
                const ptrdiff_t place = centre + row.y * planes_.pitch + i - row.reach;
                const f32x8 weight = load<f32x8>(row.weights.data() + i);
                const s32x8 mask = (loadAs<s32x8>(state_ + place) == s32x8{}) & (weight != f32x8{});
                if (any(mask))
                    f(place, steps + splat<f32x8>(static_cast<float>(i - row.reach)),
                      splat<f32x8>(static_cast<float>(row.y)), weight, mask, std::min(lanes, 2 * row.reach + 1 - i));
            }
    }

    // The colors go on as they change towards the place, most where the front comes from, and less the further it is
    // in. They stay between those around, or they would leave them beside edges.
    void continueColors(ptrdiff_t place, T* pixel) const {
        const auto slope = [&](ptrdiff_t step) {
            const bool before = state_[place - step] == missing, after = state_[place + step] == missing;
            if (before && after) return 0.f;
            if (before) return time_[place + step] - time_[place];
            if (after) return time_[place] - time_[place - step];
            return (time_[place + step] - time_[place - step]) * 0.5f;
        };
        const f32x8 slopeX = splat<f32x8>(slope(1)), slopeY = splat<f32x8>(slope(planes_.pitch));
        const f32x8 now = splat<f32x8>(time_[place]), one = splat<f32x8>(1), part = one / (one + now);
        float total = 1e-20f, value[cn] = {};
        f32x8 least[cn], most[cn];
        std::fill_n(least, cn, splat<f32x8>(INFINITY));
        std::fill_n(most, cn, splat<f32x8>(-INFINITY));
        forWindow(place, [&](ptrdiff_t p, f32x8 x, f32x8 y, f32x8 weight, s32x8 mask, int n) KX_INLINED {
            const f32x8 level = one / (one + abs(load<f32x8>(time_ + p) - now));
            const f32x8 along = x * slopeX + y * slopeY;
            const f32x8 direction = select(abs(along) <= splat<f32x8>(0.01f), splat<f32x8>(1e-6f), along);
            const f32x8 w = abs(weight * level * direction);
            float parts[1 + cn][lanes];
            store(parts[cn], as<s32x8>(w) & mask);
            for (int c = 0; c < cn; c++) {
                const f32x8 color = at(channels_[c].value, p);
                const f32x8 change = at(channels_[c].across, p) * x + at(channels_[c].down, p) * y;
                store(parts[c], as<s32x8>(w * (color - part * change)) & mask);
                least[c] = min(least[c], select(mask, color, least[c]));
                most[c] = max(most[c], select(mask, color, most[c]));
            }
            for (int i = 0; i < n; i++) {
                total += parts[cn][i];
                for (int c = 0; c < cn; c++) value[c] += parts[c][i];
            }
        });
        for (int c = 0; c < cn; c++) {
            float low[lanes], high[lanes];
            store(low, least[c]);
            store(high, most[c]);
            for (int i = 1; i < lanes; i++) {
                low[0] = std::min(low[0], low[i]);
                high[0] = std::max(high[0], high[i]);
            }
            // std::clamp refuses the bounds of pixels that are all NaN.
            pixel[c] = saturate_cast<T>(std::min(std::max(value[c] / total, low[0]), high[0]));
        }
    }

    // Pixels count if a line of equal brightness leads from them to the place.
    void continueLines(ptrdiff_t place, T* pixel) const {
        float total[cn], value[cn] = {};
        std::fill_n(total, cn, 1e-20f);
        forWindow(place, [&](ptrdiff_t p, f32x8 x, f32x8 y, f32x8 weight, s32x8 mask, int n) KX_INLINED {
            const f32x8 square = x * x + y * y;
            float parts[2 * cn][lanes];
            for (int c = 0; c < cn; c++) {
                const f32x8 across = at(channels_[c].across, p), down = at(channels_[c].down, p);
                const f32x8 along = abs(x * down - y * across);
                const f32x8 direction = select(along <= splat<f32x8>(0.01f), splat<f32x8>(1e-6f),
                                               along / sqrt(square * (down * down + across * across)));
                const f32x8 w = weight * direction;
                store(parts[2 * c], as<s32x8>(w) & mask);
                store(parts[2 * c + 1], as<s32x8>(w * at(channels_[c].value, p)) & mask);
            }
            for (int i = 0; i < n; i++)
                for (int c = 0; c < cn; c++) {
                    total[c] += parts[2 * c][i];
                    value[c] += parts[2 * c + 1][i];
                }
        });
        for (int c = 0; c < cn; c++) pixel[c] = saturate_cast<T>(static_cast<double>(value[c]) / total[c]);
    }

    KX_SIMD_INLINE static f32x8 at(const Mat_<float>& plane, ptrdiff_t place) {
        return load<f32x8>(plane.template ptr<float>() + place);
    }

    Mat& image_;
    const Planes& planes_;
    uchar* const state_;
    float* const time_;
    Channel channels_[cn];
    std::vector<WindowRow> window_;
};

template <class T, int cn>
void fill(Mat& image, const Planes& planes, uchar* state, float* time, Front& front, const Mat& near, int method) {
    if (method == INPAINT_TELEA)
        Filler<T, cn, INPAINT_TELEA>(image, planes, state, time).run(front, near);
    else
        Filler<T, cn, INPAINT_NS>(image, planes, state, time).run(front, near);
}

void fillHoles(Mat image, const Mat& marked, int radius, int method) {
    const Planes planes(image.size(), radius);
    Mat_<uchar> state = planes.make<uchar>();
    state = beyond;
    Mat pixels = planes.imageOf(state);
    pixels.setTo(known);
    pixels.setTo(missing, marked);

    // The front starts beside the mask.
    Mat beside, near;
    dilate(marked, beside, getStructuringElement(MORPH_CROSS, Size(3, 3)));
    beside -= marked;
    dilate(marked, near, getStructuringElement(MORPH_RECT, Size(2 * radius + 1, 2 * radius + 1)));
    Mat_<float> times = planes.make<float>();
    times = never;
    float* const time = times.ptr<float>();
    Front inwards, outwards;
    for (int y = 0; y < image.rows; y++)
        for (int x = 0; x < image.cols; x++)
            if (beside.at<uchar>(y, x)) {
                const ptrdiff_t place = planes.at(y, x);
                time[place] = 0;
                inwards.push(place, 0);
                outwards.push(place, 0);
            }

    if (method == INPAINT_TELEA) {  // it has passed the known pixels before that, as far as the radius
        Mat_<uchar> ring = planes.make<uchar>();
        ring = known;
        planes.imageOf(ring).setTo(missing, near - marked - beside);
        uchar* const outside = ring.ptr();
        march(outwards, planes, time, outside, [=](ptrdiff_t place) { outside[place] = known; });
        for (float& t : times)
            if (t < never) t = -t;
    }
    const int type = image.type();
    const auto run = type == KX_8UC1    ? fill<uchar, 1>
                     : type == KX_8UC3  ? fill<uchar, 3>
                     : type == KX_16UC1 ? fill<ushort, 1>
                                        : fill<float, 1>;
    run(image, planes, state.ptr(), time, inwards, near, method);
}

// The lines within `room` of marked ones: rows, or with `dim` 0 columns. Short gaps cost less than another run.
std::vector<Range> linesNear(const Mat& marked, int dim, int room) {
    Mat_<uchar> isMarked;
    reduce(marked, isMarked, dim, KX_REDUCE_MAX);
    const int n = static_cast<int>(isMarked.total());
    std::vector<Range> runs;
    for (int i = 0; i < n; i++) {
        if (!isMarked.ptr()[i]) continue;
        const Range near(std::max(i - room, 0), std::min(i + room + 1, n));
        if (runs.empty() || runs.back().end + 64 < near.start)
            runs.push_back(near);
        else
            runs.back().end = near.end;
    }
    return runs;
}

}  // namespace

void inpaint(InputArray _src, InputArray _mask, OutputArray _dst, double inpaintRadius, int flags) {
    constexpr auto function = "ikxInpaint";
    Mat src = _src.getMat(), mask = _mask.getMat();
    for (const Mat& m : {src, mask})
        KX_RequireIn("kxGetMat", !m.empty() && m.dims <= 2, Error::BadFlag, "Unrecognized or unsupported array type");
    KX_RequireIn(function, src.size() == mask.size(), Error::UnmatchedSizes,
                 "All the input and output images must have the same size");
    const int type = src.type();
    KX_RequireIn(
        function, type == KX_8UC1 || type == KX_16UC1 || type == KX_32FC1 || type == KX_8UC3, Error::UnsupportedFormat,
        "8-bit, 16-bit unsigned or 32-bit float 1-channel and 8-bit 3-channel input/output images are supported");
    KX_RequireIn(function, mask.type() == KX_8UC1, Error::UnsupportedFormat, "The mask must be 8-bit 1-channel image");
    const Mat marked = mask != 0;  // the mask may be the result's own place
    // Pixels count within the radius, and their gradients take in the next ones. Holes that are further apart are
    // filled on their own, without the rest of the image.
    const int radius = std::max(kxRound(std::min(inpaintRadius, 100.)), 1), room = radius + 2;
    const std::vector<Range> bands = linesNear(marked, 0, room);
    KX_RequireIn(function, bands.empty() || flags == INPAINT_NS || flags == INPAINT_TELEA, Error::BadArgument,
                 "The flags argument must be one of KX_INPAINT_TELEA or KX_INPAINT_NS");
    Mat dst = createOutput(_dst, src, src.type(), {&src});
    src.copyTo(dst);
    for (const Range& cols : bands)
        for (const Range& rows : linesNear(marked.colRange(cols), 1, room))
            fillHoles(dst(rows, cols), marked(rows, cols), radius, flags);
}

}  // namespace kx
