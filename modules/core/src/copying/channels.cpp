// Splitting, merging and mixing channels.
#include "core/src/copying/channel_kernels.hpp"

#include <algorithm>
#include <span>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// Moves all channels between the pixels of arrays[0] and its planes, the arrays that follow.
void moveChannels(ChannelFunc move, const Mat** arrays) {
    // The planes are expected to have the shape of arrays[0], so testing that one is enough.
    if (arrays[0]->empty()) return;
    const int cn = arrays[0]->channels();
    uchar* ptrs[KX_CN_MAX + 1];
    // Many planes are walked in short blocks, which stay in the cache together.
    const size_t block = cn <= 4 ? INT_MAX / 4 / cn : 16 * blockLength(arrays[0]->elemSize());
    // ptrs[0] belongs to the pixels and the planes follow it, in the same order as in `arrays`.
    forRunsOf(arrays, cn + 1, ptrs, block, [&](int len) { move(ptrs[0], cn, ptrs + 1, cn, len); });
}

// The headers of a list argument: the caller's own where it has some, else new ones in `made`.
std::span<Mat> headers(InputArrayOfArrays arrays, std::vector<Mat>& made) {
    // The span refers to the caller's headers, so what is created or changed through it shows in
    // the caller's list. In the last case it refers to `made`, which must outlive the span and not
    // be resized meanwhile.
    if (arrays.kind() == _InputArray::STD_VECTOR_MAT) return *static_cast<std::vector<Mat>*>(arrays.getObj());
    if (arrays.kind() == _InputArray::STD_ARRAY_MAT) return {static_cast<Mat*>(arrays.getObj()), arrays.total()};
    arrays.getMatVector(made);
    return made;
}

// The same for an argument that may also be a single array.
std::span<Mat> listOrSingle(InputArrayOfArrays arrays, std::vector<Mat>& made) {
    switch (arrays.kind()) {
        case _InputArray::STD_VECTOR_MAT:
        case _InputArray::STD_ARRAY_MAT:
        case _InputArray::STD_VECTOR_VECTOR:
        case _InputArray::STD_VECTOR_UMAT:
            return headers(arrays, made);
        case _InputArray::MAT:
            return {static_cast<Mat*>(arrays.getObj()), 1};
        default:
            // A single array of another kind becomes a list of one header, held by `made`.
            made.push_back(arrays.getMat());
            return made;
    }
}

}  // namespace

void split(const Mat& _src, Mat* mv) {
    Mat src = _src;  // may be one of the planes
    const int cn = src.channels(), depth = src.depth();
    // One channel needs no kernel; the plane is a plain copy.
    if (cn == 1) return src.copyTo(mv[0]);
    const Mat* arrays[KX_CN_MAX + 1];
    arrays[0] = &src;
    for (int k = 0; k < cn; k++) {
        saveFromRelease(mv[k], src);
        // The planes are created one after another, and each is compared with the source as it
        // then is. Creating a plane that is also the caller's source changes that header, but not
        // the copy `src`.
        mv[k].create(src.dims, src.size.p, depth);
        // Once the source is cloned it has memory of its own. arrays[0] points to the variable
        // `src` and so sees the clone.
        if (disturbs(mv[k], src)) src = src.clone();
        arrays[k + 1] = &mv[k];
    }
    moveChannels(getSplitFunc(depth), arrays);
}

void split(InputArray _m, OutputArrayOfArrays _mv) {
    Mat m = _m.getMat();
    if (m.empty()) return _mv.release();
    KX_Assert(!_mv.fixedType() || _mv.empty() || _mv.type() == m.depth());
    std::vector<Mat> made;
    // Runs before the list is created anew, because that may let go of the arrays it holds now.
    if (!m.u)
        for (const Mat& held : headers(_mv, made)) saveFromRelease(held, m);
    const int cn = m.channels(), depth = m.depth();
    _mv.create(cn, 1, depth);
    for (int k = 0; k < cn; k++) _mv.create(m.dims, m.size.p, depth, k);
    // The headers are fetched again, since the calls to create may have changed the list.
    split(m, headers(_mv, made).data());
}

void merge(const Mat* mv, size_t n, OutputArray _dst) {
    KX_Assert(mv && n > 0);
    const int depth = mv[0].depth();
    size_t cn = 0;
    for (size_t i = 0; i < n; i++) {
        // All inputs must agree in shape and depth, but they may differ in their number of
        // channels.
        KX_Assert(mv[i].size == mv[0].size && mv[i].depth() == depth);
        cn += mv[i].channels();
    }
    // Also bounds the arrays on the stack below, which have room for KX_CN_MAX channels.
    KX_Assert(0 < cn && cn <= KX_CN_MAX);

    std::vector<Mat> src(mv, mv + n);  // one of them may be the destination
    std::vector<Mat*> inputs(n);
    for (size_t i = 0; i < n; i++) inputs[i] = &src[i];
    Mat dst = createOutput(_dst, src[0], KX_MAKETYPE(depth, static_cast<int>(cn)), inputs);
    if (dst.empty()) return;
    if (n == 1) return src[0].copyTo(dst);
    // Every array has at least one channel, so equal counts mean that each has exactly one and can
    // serve as a plane.
    if (cn == n) {
        const Mat* arrays[KX_CN_MAX + 1] = {&dst};
        std::copy(inputs.begin(), inputs.end(), arrays + 1);
        return moveChannels(getMergeFunc(depth), arrays);
    }
    int fromTo[2 * KX_CN_MAX];
    // Pairs each channel with itself, as channels are counted through all inputs: arrays of 2 and
    // 1 channels supply 0, 1 and then 2.
    for (size_t k = 0; k < cn; k++) fromTo[2 * k] = fromTo[2 * k + 1] = static_cast<int>(k);
    mixChannels(src.data(), n, &dst, 1, fromTo, cn);
}

void merge(InputArrayOfArrays _mv, OutputArray dst) {
    std::vector<Mat> made;
    const std::span<Mat> mv = headers(_mv, made);
    merge(mv.data(), mv.size(), dst);
}

namespace {

// The arrays on one side of mixChannels, with a plane for every channel that a pair names. Channels are counted through
// all arrays.
class Side {
public:
    Side(const Mat* arrays, size_t n) : arrays_(arrays), n_(n) {
        size_t channels = 0;
        for (size_t i = 0; i < n; i++) channels += arrays[i].channels();
        planes_.allocate(channels);
        // A null plane marks a channel that no pair has named; the kernels leave such channels
        // out.
        std::fill_n(planes_.data(), channels, nullptr);
    }

    // Where the plane of a channel is noted; null if no array of this depth has the channel.
    uchar** planeOf(int channel, int depth) {
        int first = 0;
        // With arrays of 3 and 2 channels, channel 4 isn't below 3, so `first` becomes 3 and the
        // second array matches, as 4 < 5. A negative channel never enters the loop and gives null.
        for (size_t i = 0; i < n_ && channel >= first; first += arrays_[i++].channels())
            if (channel < first + arrays_[i].channels())
                return arrays_[i].depth() == depth ? &planes_[channel] : nullptr;
        return nullptr;
    }

    // Moves the next `len` pixels of all arrays.
    void move(ChannelFunc f, uchar* const* pixels, int len) {
        // The planes of all arrays lie one after another, so each array starts where the channels
        // of the previous one end. They are not advanced between calls: every run uses the same
        // buffers from their start.
        uchar** planes = planes_.data();
        for (size_t i = 0; i < n_; i++) {
            const int cn = arrays_[i].channels();
            f(pixels[i], cn, planes, cn, len);
            planes += cn;
        }
    }

private:
    const Mat* arrays_;
    size_t n_;
    AutoBuffer<uchar*, 32> planes_;
};

}  // namespace

void mixChannels(const Mat* src, size_t nsrcs, Mat* dst, size_t ndsts, const int* fromTo, size_t npairs) {
    if (npairs == 0) return;
    KX_Assert(src && nsrcs > 0 && dst && ndsts > 0 && fromTo && npairs > 0);
    const int depth = dst[0].depth();

    // Blocks are short enough for their planes to stay in the cache.
    constexpr size_t room = 1 << 13;
    // Three pairs of bytes give 8192 / 4 = 2048 pixels a block. With many pairs or wide elements
    // the quotient gets small, and 32 is the least.
    const size_t esz1 = dst[0].elemSize1(), most = std::max<size_t>(room / ((npairs + 1) * esz1), 32);
    const size_t block = std::min(most, dst[0].total());
    // One plane of zeros comes first, then one for each pair, whether the pair ends up using it or
    // not.
    AutoBuffer<uchar, room> values((npairs + 1) * block * esz1);
    uchar* const zeros = values.data();
    std::fill_n(zeros, block * esz1, 0);

    Side sources(src, nsrcs), targets(dst, ndsts);
    for (size_t i = 0; i < npairs; i++) {
        // A negative source index fills the target channel with zeros. Nothing writes to this
        // plane after it has been cleared, so pairs can share it.
        uchar* plane = zeros;
        if (fromTo[2 * i] >= 0) {
            uchar** const from = sources.planeOf(fromTo[2 * i], depth);
            KX_Check(from, "j < nsrcs && src[j].depth() == depth");
            // A source channel named by several pairs is split once, into the plane of the first
            // pair, and the others read that plane. Slot i + 1 skips the zeros.
            if (!*from) *from = zeros + (i + 1) * block * esz1;
            plane = *from;
        }
        uchar** const to = targets.planeOf(fromTo[2 * i + 1], depth);
        KX_Check(to, "i1 >= 0 && j < ndsts && dst[j].depth() == depth");
        *to = plane;
    }
    AutoBuffer<const Mat*, 16> arrays(nsrcs + ndsts);
    for (size_t i = 0; i < arrays.size(); i++) {
        arrays[i] = i < nsrcs ? &src[i] : &dst[i - nsrcs];
        requireSameShape(*arrays[i], dst[0]);
    }
    // Comes after the checks, so wrong channels or shapes are refused for empty arrays as well.
    if (dst[0].empty()) return;

    for (size_t i = 0; i < nsrcs; i++)
        if (std::any_of(dst, dst + ndsts, [&](const Mat& m) { return disturbs(m, src[i]); })) {
            // Clones one source and starts over, because the planes are noted per call. Each round
            // takes one more source out of the way, so the recursion ends.
            std::vector<Mat> apart(src, src + nsrcs);
            apart[i] = src[i].clone();
            return mixChannels(apart.data(), nsrcs, dst, ndsts, fromTo, npairs);
        }

    AutoBuffer<uchar*, 16> pixels(arrays.size());
    forRunsOf(arrays.data(), static_cast<int>(arrays.size()), pixels.data(), block, [&](int len) {
        // All sources are split before any target is written. A pixel array that is both source
        // and target can therefore swap its own channels.
        sources.move(getSplitFunc(depth), pixels.data(), len);
        targets.move(getMergeFunc(depth), pixels.data() + nsrcs, len);  // all of the block is read by now
    });
}

void mixChannels(InputArrayOfArrays _src, InputOutputArrayOfArrays _dst, const int* fromTo, size_t npairs) {
    // Without pairs the call does nothing, and the arrays aren't looked at.
    if (!fromTo || npairs == 0) return;
    std::vector<Mat> madeSrc, madeDst;
    const std::span<Mat> src = listOrSingle(_src, madeSrc), dst = listOrSingle(_dst, madeDst);
    KX_Check(!src.empty() && !dst.empty(), "nsrc > 0 && ndst > 0");
    mixChannels(src.data(), src.size(), dst.data(), dst.size(), fromTo, npairs);
}

void mixChannels(InputArrayOfArrays _src, InputOutputArrayOfArrays _dst, const std::vector<int>& fromTo) {
    if (fromTo.empty()) return;
    std::vector<Mat> madeSrc, madeDst;
    const std::span<Mat> src = listOrSingle(_src, madeSrc), dst = listOrSingle(_dst, madeDst);
    KX_Check(fromTo.size() % 2 == 0 && !src.empty() && !dst.empty(), "fromTo.size()%2 == 0 && nsrc > 0 && ndst > 0");
    // The list holds two numbers a pair, a source channel and then its target, hence half its
    // size.
    mixChannels(src.data(), src.size(), dst.data(), dst.size(), fromTo.data(), fromTo.size() / 2);
}

namespace {

// Moves one channel between pixels and an array of its own.
void moveChannel(ChannelFunc move, const Mat& pixels, int channel, const Mat& plane) {
    const int cn = pixels.channels();
    const bool narrow = cn <= 4 && pixels.elemSize1() <= 2;  // whole pixels are faster than single values then
    forRows(
        [&](const Rows<2>& p) {
            for (int y = 0; y < p.height; y++) {
                // For channel 2 of 3 in bytes, the kernel gets the whole pixel with planes null,
                // null and the given one. For floats it gets a pointer 8 bytes further on and a
                // single plane. The step is cn in both cases.
                uchar *const row = p.data[0] + y * p.step[0], *planes[4] = {};
                planes[narrow ? channel : 0] = p.data[1] + y * p.step[1];
                move(narrow ? row : row + channel * pixels.elemSize1(), cn, planes, narrow ? cn : 1, p.width);
            }
        },
        pixels, plane);
}

}  // namespace

void extractChannel(InputArray _src, OutputArray _dst, int coi) {
    Mat src = _src.getMat();
    const int cn = src.channels();
    KX_Assert(0 <= coi && coi < cn);
    // The output has the depth of the source but one channel.
    const Mat dst = createOutput(_dst, src, src.depth(), {&src});
    moveChannel(getSplitFunc(src.depth()), src, coi, dst);
}

void insertChannel(InputArray _src, InputOutputArray _dst, int coi) {
    const int sdepth = _src.depth(), ddepth = _dst.depth(), scn = _src.channels(), dcn = _dst.channels();
    KX_Assert(_src.sameSize(_dst) && sdepth == ddepth);
    KX_Assert(0 <= coi && coi < dcn && scn == 1);
    const Mat src = _src.getMat(), dst = _dst.getMat();
    // Writing into dst could change values of src that are still to be read, so src is cloned
    // then. The clone lives until the call returns.
    moveChannel(getMergeFunc(ddepth), dst, coi, disturbs(dst, src) ? src.clone() : src);
}

}  // namespace kx
