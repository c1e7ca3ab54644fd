// Splitting, merging and mixing channels.
#include "channels.hpp"

#include <algorithm>
#include <span>

#include "blocks.hpp"
#include "planes.hpp"

namespace kx {

namespace {

// Moves all channels between the pixels of arrays[0] and its planes, the arrays that follow.
void moveChannels(ChannelFunc move, const Mat** arrays) {
    // With more than four channels a block is short: 8 channels of 4 bytes make pixels of 32
    // bytes, and blockLength gives 1055 / 32 = 32 of them. The cap of INT_MAX / 4 / cn keeps the
    // number of values in a block within an int.
    const int cn = arrays[0]->channels();
    const size_t esz = arrays[0]->elemSize(), esz1 = arrays[0]->elemSize1();
    uchar* ptrs[KX_CN_MAX + 1];
    NAryMatIterator it(arrays, ptrs, cn + 1);
    // Many planes are walked in short blocks, which stay in the cache together.
    const size_t block = std::min<size_t>(cn <= 4 ? it.planeSize : blockLength(esz), INT_MAX / 4 / cn);
    for (size_t i = 0; i < it.planeCount; i++, ++it)
        for (size_t x = 0; x < it.planeSize; x += block) {
            const int len = static_cast<int>(std::min(block, it.planeSize - x));
            // Split and merge functions take their arguments in the same order, pixels first, so
            // the function alone sets the direction.
            move(ptrs[0], cn, ptrs + 1, cn, len);
            // Pixels advance by whole elements, the planes by single values. The iterator sets the
            // pointers anew for its next plane.
            for (int k = 0; k <= cn; k++) ptrs[k] += len * (k == 0 ? esz : esz1);
        }
}

// The headers of a list argument: the caller's own where it has some, else new ones in `made`.
std::span<Mat> headers(InputArrayOfArrays arrays, std::vector<Mat>& made) {
    // The span refers to the caller's headers, so a change to one of them is seen by the caller.
    // In the last case it refers to `made`, which must therefore live as long as the span.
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
            // One Mat serves as a list of one, again without a new header.
            return {static_cast<Mat*>(arrays.getObj()), 1};
        default:
            made.push_back(arrays.getMat());
            return made;
    }
}

}  // namespace

// `mv` needs room for as many headers as the source has channels.
void split(const Mat& _src, Mat* mv) {
    Mat src = _src;  // may be one of the planes
    const int cn = src.channels(), depth = src.depth();
    if (cn == 1) return src.copyTo(mv[0]);
    const Mat* arrays[KX_CN_MAX + 1];
    arrays[0] = &src;
    for (int k = 0; k < cn; k++) {
        mv[k].create(src.dims, src.size.p, depth);
        // All planes are created before anything is written, so the source is still intact when it
        // is cloned. The pointer in arrays[0] stays right, since `src` is replaced in place.
        if (disturbs(mv[k], src)) src = src.clone();
        arrays[k + 1] = &mv[k];
    }
    moveChannels(getSplitFunc(depth), arrays);
}

void split(InputArray _m, OutputArrayOfArrays _mv) {
    const Mat m = _m.getMat();
    if (m.empty()) return _mv.release();
    KX_Check(!_mv.fixedType() || _mv.empty() || _mv.type() == m.depth(),
             "!_mv.fixedType() || _mv.empty() || _mv.type() == m.depth()");
    const int cn = m.channels(), depth = m.depth();
    _mv.create(cn, 1, depth);
    // Each plane gets its memory here, because the headers made below may be temporary ones:
    // memory that split allocated for those would not reach the caller.
    for (int k = 0; k < cn; k++) _mv.create(m.dims, m.size.p, depth, k);
    std::vector<Mat> made;
    split(m, headers(_mv, made).data());
}

void merge(const Mat* mv, size_t n, OutputArray _dst) {
    KX_Assert(mv && n > 0);
    if (_dst.isMat() && mv <= _dst.getObj() && _dst.getObj() < mv + n) {  // an input that is about to be replaced
        // createLike could replace the header of that input and lose its data. The copied headers
        // hold the data until the merge is done.
        const std::vector<Mat> held(mv, mv + n);
        return merge(held.data(), n, _dst);
    }
    const int depth = mv[0].depth();
    size_t cn = 0;
    for (size_t i = 0; i < n; i++) {
        KX_Assert(mv[i].size == mv[0].size && mv[i].depth() == depth);
        cn += mv[i].channels();
    }
    KX_Assert(0 < cn && cn <= KX_CN_MAX);

    Mat dst = createLike(mv[0], _dst, KX_MAKETYPE(depth, static_cast<int>(cn)));
    if (n == 1) return mv[0].copyTo(dst);
    if (dst.empty()) return;
    // Every input has at least one channel, so equal counts mean that each has exactly one. Only
    // then are the inputs plain planes.
    if (cn == n && std::none_of(mv, mv + n, [&](const Mat& m) { return disturbs(dst, m); })) {
        const Mat* arrays[KX_CN_MAX + 1];
        arrays[0] = &dst;
        for (size_t k = 0; k < n; k++) arrays[k + 1] = &mv[k];
        return moveChannels(getMergeFunc(depth), arrays);
    }
    int fromTo[2 * KX_CN_MAX];
    // Inputs of 2 and 1 channels give the pairs 0 to 0, 1 to 1 and 2 to 2, numbered through all
    // inputs in order.
    for (size_t k = 0; k < cn; k++) fromTo[2 * k] = fromTo[2 * k + 1] = static_cast<int>(k);
    mixChannels(mv, n, &dst, 1, fromTo, cn);
}

void merge(InputArrayOfArrays _mv, OutputArray dst) {
    std::vector<Mat> made;
    const std::span<Mat> mv = headers(_mv, made);
    merge(mv.data(), mv.size(), dst);
}

namespace {

// What a call of mixChannels does to a block of pixels: it splits every group of up to four neighbouring channels that
// holds a wanted one, then merges the planes into their new places. Nothing of a block is written before all is read.
class Mixing {
public:
    // A pair adds at most one source group and one target group. run may add one more source for
    // each target, hence twice the room for sources.
    Mixing(const Mat* const* arrays, size_t npairs) : arrays_(arrays), sources_(2 * npairs), targets_(npairs) {}

    static constexpr int Zeros = 0;

    // The number of the plane that holds a channel of an array.
    int read(size_t array, int channel) {
        // Channel 6 of an array with 7 has first = 4 and size = 3. If its group is number 1, its
        // plane is 4 * 1 + 2 + 1 = 7; the final 1 skips the plane of zeros.
        const int first = channel & ~3, size = std::min(4, arrays_[array]->channels() - first);
        return 4 * find(sources_, nsources_, {array, first, size}) + channel % 4 + 1;
    }

    void write(size_t array, int channel, int plane) {
        // A new group starts with all its channels kept. If two pairs name the same target
        // channel, the later one wins.
        targets_[find(targets_, ntargets_, {array, channel & ~3, 4})].plane[channel % 4] = plane;
    }

    void run(int depth, size_t narrays) {
        const size_t esz1 = KX_ELEM_SIZE1(depth);
        // Narrow pixels are written whole, with the channels that they keep: faster than single stores.
        for (int i = 0; i < ntargets_; i++) {
            Group& g = targets_[i];
            const int cn = arrays_[g.array]->channels();
            // Only pixels of up to four channels and values of one or two bytes qualify. Such an
            // array has a single group, whose untouched channels are read from the destination
            // itself and written back unchanged.
            if (cn > 4 || esz1 > 2) continue;
            for (int k = 0; k < cn; k++)
                if (g.plane[k] == Kept) g.plane[k] = read(g.array, k);
        }
        AutoBuffer<uchar*, 16> ptrs(narrays);
        NAryMatIterator it(const_cast<const Mat**>(arrays_), ptrs.data(), static_cast<int>(narrays));
        const ChannelFunc split = getSplitFunc(depth), merge = getMergeFunc(depth);
        // Counted only now, since the loop above may have added sources.
        const size_t nplanes = 4 * nsources_ + 1;
        constexpr size_t room = 1 << 14;  // for all planes of a block: half of a first-level cache
        // One source group of bytes needs 5 planes, so a block has 16384 / 5 = 3276 pixels. With
        // very many planes the lower bound of 32 holds, and the buffer outgrows its built-in room.
        const size_t block = std::min(it.planeSize, std::max<size_t>(room / (nplanes * esz1), 32));
        AutoBuffer<uchar, room> values(nplanes * block * esz1);
        AutoBuffer<uchar*, 64> planes(nplanes);
        for (size_t i = 0; i < nplanes; i++) planes[i] = values.data() + i * block * esz1;
        // Filled once for all blocks: the splits below write to plane 1 and up.
        std::fill_n(planes[Zeros], block * esz1, 0);

        for (size_t i = 0; i < it.planeCount; i++, ++it)
            for (size_t x = 0; x < it.planeSize; x += block) {
                const int len = static_cast<int>(std::min(block, it.planeSize - x));
                const auto move = [&](ChannelFunc f, size_t array, int first, int size, uchar* const* to) {
                    const Mat& m = *arrays_[array];
                    // The pointers stay at the start of the plane, and the place in the block is
                    // computed from `x` for each call.
                    f(ptrs[array] + x * m.elemSize() + first * esz1, m.channels(), to, size, len);
                };
                // The first plane of a group has to agree with the numbers that read gives out.
                for (int k = 0; k < nsources_; k++)
                    move(split, sources_[k].array, sources_[k].first, sources_[k].size, &planes[4 * k + 1]);
                for (int k = 0; k < ntargets_; k++) {
                    const Group& g = targets_[k];
                    uchar* from[4];
                    // With planes {5, Kept, 2, 3} the first run is channel 0 alone. Then c moves
                    // to 2, and the second run takes channels 2 and 3. Channels that the array
                    // lacks are still Kept, so they end a run too.
                    for (int c = 0, n; c < 4; c += n + 1) {  // runs of channels that are written
                        for (n = 0; c + n < 4 && g.plane[c + n] != Kept; n++) from[n] = planes[g.plane[c + n]];
                        if (n > 0) move(merge, g.array, g.first + c, n, from);
                    }
                }
            }
    }

private:
    static constexpr int Kept = -1;
    struct Group {
        size_t array;
        int first, size;                          // channels
        int plane[4] = {Kept, Kept, Kept, Kept};  // what they become
    };
    using Groups = AutoBuffer<Group, 16>;

    // Array and first channel identify a group. A new one is appended without a check of the room,
    // which the constructor has to provide.
    static int find(Groups& groups, int& n, const Group& g) {
        int i = 0;
        while (i < n && !(groups[i].array == g.array && groups[i].first == g.first)) i++;
        if (i == n) groups[n++] = g;
        return i;
    }

    const Mat* const* arrays_;
    Groups sources_, targets_;
    int nsources_ = 0, ntargets_ = 0;
};

}  // namespace

// Plans all pairs first, then checks shapes and overlaps, and only then writes. The destinations
// must already have their size and type, for nothing is allocated here.
void mixChannels(const Mat* src, size_t nsrcs, Mat* dst, size_t ndsts, const int* fromTo, size_t npairs) {
    if (npairs == 0) return;
    KX_Assert(src && nsrcs > 0 && dst && ndsts > 0 && fromTo && npairs > 0);
    const int depth = dst[0].depth();
    AutoBuffer<const Mat*, 16> arrays(nsrcs + ndsts);
    for (size_t i = 0; i < nsrcs; i++) arrays[i] = &src[i];
    for (size_t i = 0; i < ndsts; i++) arrays[nsrcs + i] = &dst[i];

    // Makes `channel` one of a single array, whose number it returns; n if there is none.
    const auto locate = [](const Mat* m, size_t n, int& channel) {
        size_t j = 0;
        // With arrays of 3 and 1 channels, channel 3 becomes channel 0 of array 1.
        for (; j < n && channel >= m[j].channels(); j++) channel -= m[j].channels();
        return j;
    };
    Mixing mixing(arrays.data(), npairs);
    for (size_t i = 0; i < npairs; i++) {
        // A negative source channel keeps this plane, so its target is filled with zeros.
        int i0 = fromTo[2 * i], i1 = fromTo[2 * i + 1], plane = Mixing::Zeros;
        if (i0 >= 0) {
            const size_t j = locate(src, nsrcs, i0);
            KX_Assert(j < nsrcs && src[j].depth() == depth);
            plane = mixing.read(j, i0);
        }
        const size_t j = locate(dst, ndsts, i1);
        // A negative target passes through locate unchanged, with j = 0, so its sign has to be
        // checked here.
        KX_Assert(i1 >= 0 && j < ndsts && dst[j].depth() == depth);
        // Destinations follow the sources in `arrays`, hence the shift by nsrcs.
        mixing.write(nsrcs + j, i1, plane);
    }
    for (size_t i = 0; i < arrays.size(); i++) KX_Check(arrays[i]->size == dst[0].size, "A.size == arrays[i0]->size");
    if (dst[0].empty()) return;

    for (size_t i = 0; i < nsrcs; i++)
        if (std::any_of(dst, dst + ndsts, [&](const Mat& m) { return disturbs(m, src[i]); })) {
            std::vector<Mat> apart(src, src + nsrcs);
            // Each round replaces one source by a copy with memory of its own and starts again.
            // This ends after at most nsrcs rounds, and the caller's headers are not changed.
            apart[i] = src[i].clone();
            return mixChannels(apart.data(), nsrcs, dst, ndsts, fromTo, npairs);
        }
    mixing.run(depth, arrays.size());
}

void mixChannels(InputArrayOfArrays _src, InputOutputArrayOfArrays _dst, const int* fromTo, size_t npairs) {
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
    // The vector holds two entries a pair, so half its length is the number of pairs.
    mixChannels(src.data(), src.size(), dst.data(), dst.size(), fromTo.data(), fromTo.size() / 2);
}

void extractChannel(InputArray _src, OutputArray _dst, int coi) {
    // This header holds the source's data even if createLike replaces the same array as
    // destination.
    const Mat src = _src.getMat();
    const int cn = src.channels();
    KX_Assert(0 <= coi && coi < cn);
    Mat dst = createLike(src, _dst, src.depth());
    const int fromTo[] = {coi, 0};
    mixChannels(&src, 1, &dst, 1, fromTo, 1);
}

void insertChannel(InputArray _src, InputOutputArray _dst, int coi) {
    const int sdepth = _src.depth(), ddepth = _dst.depth(), scn = _src.channels(), dcn = _dst.channels();
    KX_Assert(_src.sameSize(_dst) && sdepth == ddepth);
    KX_Assert(0 <= coi && coi < dcn && scn == 1);
    const Mat src = _src.getMat();
    Mat dst = _dst.getMat();
    // Only channel `coi` is named as a target, so the other channels of the destination keep their
    // values.
    const int fromTo[] = {0, coi};
    mixChannels(&src, 1, &dst, 1, fromTo, 1);
}

}  // namespace kx
