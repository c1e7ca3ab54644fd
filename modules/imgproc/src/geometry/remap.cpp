// Images by maps that tell for every output pixel where it comes from, and such maps in other forms.
#include "core/src/arrays/rows.hpp"
#include "imgproc/src/geometry/sampling.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

// Samples an image at the places that one or two maps name, and converts such maps between float
// and fixed-point form. A fixed-point map holds whole pixels as pairs of shorts, and a second
// array may add fractions in 32nds, five bits for x and the next five for y. Both functions first
// bring the maps into one order and check their types, then create the output, then work through
// it piece by piece. They share toPlaces for float maps, and toNearest where fractions have to be
// rounded away.
bool holdsFractions(int type) { return type == KX_16UC1 || type == KX_16SC1; }

// Whole pixels next to places with fractions, halves upwards.
void toNearest(const Place* places, const ushort* fractions, int n, Place* nearest) {
    for (int i = 0; i < n; i++) {
        // Bits 4 and 9 are the top bits of the two five-bit fractions, so each tells whether its
        // fraction is at least 16/32. For 528 = 16 * 32 + 16 both are set and the place moves one
        // right and one down. The cast keeps 32767 from wrapping round.
        const int right = fractions[i] >> 4 & 1, down = fractions[i] >> 9 & 1;
        nearest[i] = {saturate_cast<short>(places[i].x + right), saturate_cast<short>(places[i].y + down)};
    }
}

}  // namespace

void remap(InputArray _src, OutputArray _dst, InputArray _map1, InputArray _map2, int interpolation, int borderType,
           const Scalar& borderValue) {
    KX_Assert(!_map1.empty());
    KX_Assert(_map2.empty() || (_map2.size() == _map1.size()));
    Mat src = _src.getMat(), map1 = _map1.getMat(), map2 = _map2.getMat();
    KX_Assert(map1.dims <= 2 && map2.dims <= 2);
    requireSampling(src, map1.size(), interpolation, borderType);
    // The two fixed-point maps may come in either order; from here on the places are in map1.
    if (map2.type() == KX_16SC2 && !map2.empty() && holdsFractions(map1.type())) std::swap(map1, map2);
    const bool isFixed = map1.type() == KX_16SC2 && (map2.empty() || holdsFractions(map2.type()));
    const bool isPlanar = map1.type() == KX_32FC1 && map2.type() == KX_32FC1 && !map2.empty();
    KX_Check(isFixed || isPlanar || (map1.type() == KX_32FC2 && map2.empty()),
             "((map1.type() == KX_32FC2 || map1.type() == KX_16SC2) && map2.empty()) || "
             "(map1.type() == KX_32FC1 && map2.type() == KX_32FC1)");

    Mat dst = createSampled(_dst, map1.size(), src.type(), borderType, {&src, &map1, &map2});
    const Sampler sampler(src, interpolation, borderType, borderValue);
    // Starts as zeros because a fixed-point map without fractions never fills it, and the sampler
    // then reads every place as a whole pixel. Both buffers are reused from stretch to stretch.
    ushort fractions[longestStretch] = {};
    Place places[longestStretch];
    forStretches(dst.size(), longestStretch, [&](int x, int y, int n) {
        const Place* from = places;
        if (!isFixed) {
            // A null second pointer means that x and y alternate in the first map.
            toPlaces(map1.ptr<float>(y, x), isPlanar ? map2.ptr<float>(y, x) : nullptr, n, places,
                     sampler.takesFractions ? fractions : nullptr);
        } else {
            // The pairs of shorts already have the layout of Place, so they are read where they
            // lie, without a copy.
            from = map1.ptr<Place>(y, x);
            const ushort* const f = map2.empty() ? nullptr : map2.ptr<ushort>(y, x);
            // A sampler that takes fractions gets the ten bits that count, which keeps values
            // within 0 to 1023 whatever the upper bits hold. For one that doesn't, the fractions
            // are rounded into the places instead.
            if (f && sampler.takesFractions)
                std::transform(f, f + n, fractions, [](ushort v) { return v & 1023; });
            else if (f)
                toNearest(std::exchange(from, places), f, n, places);
        }
        sampler(from, fractions, n, dst.ptr(y, x));
    });
}

void convertMaps(InputArray _map1, InputArray _map2, OutputArray _dstmap1, OutputArray _dstmap2, int dstm1type,
                 bool nninterpolate) {
    Mat map1 = _map1.getMat(), map2 = _map2.getMat();
    const int m1type = map1.type(), m2type = map2.type();
    KX_Check((m1type == KX_16SC2 && (nninterpolate || holdsFractions(m2type))) ||
                 (m2type == KX_16SC2 && (nninterpolate || holdsFractions(m1type))) ||
                 (m1type == KX_32FC1 && m2type == KX_32FC1) || (m1type == KX_32FC2 && map2.empty()),
             "(m1type == KX_16SC2 && (nninterpolate || m2type == KX_16UC1 || m2type == KX_16SC1)) || "
             "(m2type == KX_16SC2 && (nninterpolate || m1type == KX_16UC1 || m1type == KX_16SC1)) || "
             "(m1type == KX_32FC1 && m2type == KX_32FC1) || (m1type == KX_32FC2 && m2->empty())");
    // After this the places of a fixed-point map are in map1. m1type and m2type still describe the
    // order before the swap, so the lines below ask the maps themselves.
    if (m2type == KX_16SC2) std::swap(map1, map2);
    const bool fromFixed = map1.type() == KX_16SC2, fromPlanes = map1.type() == KX_32FC1;
    KX_Assert(map1.size == map2.size || (map2.empty() && !fromPlanes));
    map2 = takeOptional(map2);
    // Without a wanted type the conversion goes to the other form: fixed point becomes pairs of
    // floats, floats become fixed point.
    if (dstm1type <= 0) dstm1type = fromFixed ? KX_32FC2 : KX_16SC2;
    KX_Assert(dstm1type == KX_16SC2 || dstm1type == KX_32FC1 || dstm1type == KX_32FC2);
    const bool toFixed = dstm1type == KX_16SC2, toPlanes = dstm1type == KX_32FC1;
    const bool readsFractions = holdsFractions(map2.type());

    Mat dst1 = createOutput(_dstmap1, map1, dstm1type, {&map1, &map2}), dst2;
    // A second output exists for separate planes and for fractions that are to be kept. Otherwise
    // dst2 stays empty, and the caller's second array is released at the end so that it holds
    // nothing stale.
    if (toPlanes || (toFixed && !nninterpolate))
        dst2 = createOutput(_dstmap2, map1, toPlanes ? KX_32FC1 : KX_16UC1, {&map1, &map2});
    forRuns(
        1024,
        [&](const auto& data, int n) {
            const auto* const places = reinterpret_cast<const Place*>(data[0]);
            const auto* const fractions = readsFractions ? reinterpret_cast<const ushort*>(data[1]) : nullptr;
            const auto* const x = reinterpret_cast<const float*>(data[0]);
            const auto* const y = fromPlanes ? reinterpret_cast<const float*>(data[1]) : x + 1;
            // Planes advance by one float; in pairs, y lies one float behind x and both advance by
            // two.
            const int stride = fromPlanes ? 1 : 2, dstStride = toPlanes ? 1 : 2;
            if (toFixed) {
                auto* const dstPlaces = reinterpret_cast<Place*>(data[2]);
                auto* const dstFractions = reinterpret_cast<ushort*>(data[3]);
                if (!fromFixed) return toPlaces(x, fromPlanes ? y : nullptr, n, dstPlaces, dstFractions);
                // Without an output for the fractions they must go into the places, or the result
                // would be cut off instead of rounded.
                if (fractions && nninterpolate) return toNearest(places, fractions, n, dstPlaces);
                std::copy(places, places + n, dstPlaces);
                if (fractions)
                    std::copy(fractions, fractions + n, dstFractions);
                else if (dstFractions)
                    std::fill(dstFractions, dstFractions + n, 0);
                return;
            }
            auto* const dstX = reinterpret_cast<float*>(data[2]);
            auto* const dstY = toPlanes ? reinterpret_cast<float*>(data[3]) : dstX + 1;
            for (int i = 0; i < n; i++) {
                const int f = fractions ? fractions[i] : 0;
                // The inverse of the packing: f = 529 is 16 * 32 + 17, which adds 17/32 to x and
                // 16/32 to y. Bits above the tenth are ignored.
                const Point2f p = fromFixed ? Point2f(places[i].x + (f & 31) / 32.f, places[i].y + (f >> 5 & 31) / 32.f)
                                            : Point2f(x[i * stride], y[i * stride]);
                dstX[i * dstStride] = p.x;
                dstY[i * dstStride] = p.y;
            }
        },
        map1, map2, dst1, dst2);
    if (dst2.empty()) _dstmap2.release();
}

}  // namespace kx
