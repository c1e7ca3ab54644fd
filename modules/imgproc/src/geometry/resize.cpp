// Resizing: the choice between its ways, and the nearest neighbour.
#include "imgproc/src/geometry/resize.hpp"

#include <cfloat>

#include "core/src/arrays/outputs.hpp"
#include "core/src/copying/copy.hpp"
#include "imgproc/src/geometry/picked_bytes.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/hal/geometry.hpp"

namespace kx {

// Turns a requested size or pair of factors into a plan, picks the function that carries it out,
// and runs it on the pixels. Both public functions settle the factors first; plan then fills a
// Resizing and lets choose pick from the tables by interpolation, depth and steps. run adds the
// pointers last, so a plan must not be executed before that. The nearest neighbour is done right
// here: it works out the source offset of each column once and uses these for all rows.
void resizeNearest(const Resizing& r) {
    const int esz = KX_ELEM_SIZE(KX_MAKETYPE(r.depth, r.cn)), width = r.to.width * esz;
    const auto nearest = [](int x, double step, int size) {  // rounding takes up to 2^-51 off whole places
        return std::min(kxFloor(x * step * (1 + 0x1p-50)), size - 1);
    };
    AutoBuffer<int> offsets(r.to.width);
    for (int x = 0; x < r.to.width; x++) offsets[x] = nearest(x, r.stepX, r.from.width) * esz;
    const auto forRowPairs = [&](auto f) {
        for (int y = 0; y < r.to.height; y++)
            f(r.srcRow<uchar>(nearest(y, r.stepY, r.from.height)), r.dstRow<uchar>(y));
    };

    if (esz <= 8) {
        // Lists the source byte of every byte of a result row: a pixel of 3 bytes at offset 6
        // gives 6, 7, 8. The plan is used if these bytes lie close enough together; otherwise the
        // loop below copies pixel by pixel.
        const PickedBytes bytes(width, r.from.width * esz, [&](int* places) {
            for (int x = 0; x < r.to.width; x++)
                for (int i = 0; i < esz; i++) *places++ = offsets[x] + i;
        });
        if (bytes.areClose()) return forRowPairs([&](const uchar* src, uchar* dst) { bytes.copy(src, dst, width); });
    }
    withElementSize(esz, [&](auto size) {
        // A size of 0 stands for one not known at compile time, and esz takes its place.
        const size_t bytes = size ? size : esz;
        forRowPairs([&](const uchar* src, uchar* dst) {
            for (int x = 0; x < r.to.width; x++) std::memcpy(dst + x * bytes, src + offsets[x], bytes);
        });
    });
}

namespace {

Size scaled(Size size, double factorX, double factorY) {
    const Size to(kxRound(size.width * factorX), kxRound(size.height * factorY));
    // A small image can round away to nothing: 3 pixels times 0.1 gives 0, which is refused.
    KX_CheckIn("resize", to.width > 0 && to.height > 0, "!dsize.empty()");
    KX_RequireIn("resize", to.width < INT_MAX && to.height < INT_MAX, Error::OutOfRange, "The result is too large");
    return to;
}

ResizeFunc choose(Resizing& r, int interpolation) {
    // A null entry means that the depth has no such function, so it is refused here rather than
    // called later.
    const auto byDepth = [&](const ResizeTable& table, bool possible = true, const char* text = "func != 0") {
        KX_CheckIn("resize", table[r.depth] && possible, text);
        return table[r.depth];
    };
    if (interpolation == INTER_NEAREST) return resizeNearest;

    // Half the size is the mean of four pixels, whichever linear way is asked for; but the one in fixed point has more
    // depths, and its own results for two channels.
    const double blockX = std::nearbyint(r.stepX), blockY = std::nearbyint(r.stepY);
    // The steps are reciprocals of rounded factors and may miss a whole number by the last digits,
    // hence the tolerance. A step of 0.5 or less gives block 0, and then the strict comparison
    // fails, so enlarging by two or more is never taken for whole blocks.
    const bool isWhole =
        std::abs(r.stepX - blockX) < blockX * DBL_EPSILON && std::abs(r.stepY - blockY) < blockY * DBL_EPSILON;
    const bool isHalf = isWhole && blockX == 2 && blockY == 2;
    if (interpolation == INTER_LINEAR && isHalf) interpolation = INTER_AREA;
    if (interpolation == INTER_LINEAR_FIXED_POINT) {
        // Stays in fixed point unless the size is halved, the channels aren't two and the depth
        // has a function for blocks.
        if (!isHalf || r.cn == 2 || !resizeBlocksTab[r.depth]) return byDepth(resizeFixedPointTab);
        interpolation = INTER_AREA;
    }
    // Means need both directions to shrink or stay. Going from 100 x 100 to 50 x 200 has steps 2
    // and 0.5, so it falls through to the linear functions with byArea set.
    if (interpolation == INTER_AREA && r.stepX >= 1 && r.stepY >= 1)
        return isWhole ? byDepth(resizeBlocksTab) : byDepth(resizeAreaTab, r.cn <= 4, "func != 0 && cn <= 4");

    r.byArea = interpolation == INTER_AREA;
    if (interpolation == INTER_LINEAR || interpolation == INTER_AREA) return byDepth(resizeLinearTab);
    if (interpolation == INTER_CUBIC) return byDepth(resizeCubicTab);
    KX_RequireIn("resize", interpolation == INTER_LANCZOS4, Error::BadArgument, "Unknown interpolation method");
    return byDepth(resizeLanczosTab);
}

// All but where the pixels are. What can't be done is refused here.
Resizing plan(int type, Size from, double factorX, double factorY, int interpolation) {
    Resizing r;
    r.depth = KX_MAT_DEPTH(type);
    r.cn = KX_MAT_CN(type);
    r.from = from;
    r.to = scaled(from, factorX, factorY);
    r.factorX = factorX;
    r.factorY = factorY;
    r.stepX = 1 / factorX;
    r.stepY = 1 / factorY;
    const size_t width = std::max(r.from.width, r.to.width);
    // Byte offsets within a row are kept in int, as in resizeNearest, so the longer of the two
    // rows has to fit. The product is taken in size_t so that it can't overflow before the
    // comparison.
    KX_RequireIn("resize", width * KX_ELEM_SIZE(type) <= INT_MAX, Error::OutOfRange, "The rows are too long");
    // Must come after the fields above, as choose reads the depth, channels and steps, and may set
    // byArea.
    r.run = choose(r, interpolation);
    return r;
}

void run(Resizing& r, const uchar* src, size_t srcStep, uchar* dst, size_t dstStep) {
    r.src = src;
    r.srcStep = srcStep;
    r.dst = dst;
    r.dstStep = dstStep;
    r.run(r);
}

}  // namespace

void resize(InputArray _src, OutputArray _dst, Size dsize, double factorX, double factorY, int interpolation) {
    Mat src = _src.getMat();
    KX_Check(src.cols > 0 && src.rows > 0, "!ssize.empty()");
    // A full size wins over the factors. If either side is missing, both factors are needed and
    // the size follows from them.
    if (dsize.width > 0 && dsize.height > 0) {
        factorX = static_cast<double>(dsize.width) / src.cols;
        factorY = static_cast<double>(dsize.height) / src.rows;
    } else {
        KX_Check(factorX > 0 && factorY > 0, "!dsize.empty() || (inv_scale_x > 0 && inv_scale_y > 0)");
        dsize = scaled(src.size(), factorX, factorY);
    }
    // An equal size is a plain copy whatever the interpolation, which isn't even checked then.
    if (dsize == src.size()) return src.copyTo(_dst);
    if (interpolation == INTER_LINEAR_FIXED_POINT && src.depth() >= KX_32F && src.depth() <= KX_64F)
        interpolation = INTER_LINEAR;

    // Planned before the output is created, so a request that is refused leaves the caller's array
    // as it was.
    Resizing r = plan(src.type(), src.size(), factorX, factorY, interpolation);
    const Mat dst = createOutput(_dst, dsize.height, dsize.width, src.type(), {&src});
    run(r, src.data, src.step, dst.data, dst.step);
}

namespace hal {

void resize(int type, const uchar* src, size_t srcStep, int srcWidth, int srcHeight, uchar* dst, size_t dstStep,
            int dstWidth, int dstHeight, double factorX, double factorY, int interpolation) {
    const bool isSized = dstWidth > 0 && dstHeight > 0;
    KX_Check(isSized || (factorX > 0 && factorY > 0),
             "(dst_width > 0 && dst_height > 0) || (inv_scale_x > 0 && inv_scale_y > 0)");
    // Here usable factors win over the size, the other way round than above. The negated
    // comparison also catches NaN, which then falls back to the ratio of the sizes.
    if (!(factorX >= DBL_EPSILON && factorY >= DBL_EPSILON)) {
        KX_Check(srcWidth > 0 && srcHeight > 0 && isSized, "!dsize.empty()");
        factorX = static_cast<double>(dstWidth) / srcWidth;
        factorY = static_cast<double>(dstHeight) / srcHeight;
    }
    Resizing r = plan(type, Size(srcWidth, srcHeight), factorX, factorY, interpolation);
    // The planned size comes from the factors and may differ from the one given. A larger one
    // would be written past the caller's buffer; a smaller one is accepted.
    KX_Check(!isSized || (r.to.width <= dstWidth && r.to.height <= dstHeight),
             "dsize.width <= dst_width && dsize.height <= dst_height");
    run(r, src, srcStep, dst, dstStep);
}

}  // namespace hal
}  // namespace kx
