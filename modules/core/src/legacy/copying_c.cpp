// Copying, filling, conversion and channels for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "core/src/legacy/sparse_c.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/lut.hpp"
#include "kestrix2/core/rng.hpp"

using namespace kx;

void kxCopy(const KxArr* srcarr, KxArr* dstarr, const KxArr* maskarr) {
    // Only two sparse arrays are copied node by node. If just one is sparse, operand or ResultMat
    // refuses it, because kxarrToMat doesn't know this kind.
    if (as<KxSparseMat>(srcarr) && as<KxSparseMat>(dstarr)) {
        KX_Assert(maskarr == 0);
        return copyNodes(as<KxSparseMat>(srcarr), as<KxSparseMat>(dstarr));
    }
    const Mat src = operand(srcarr, 1);
    ResultMat dst(dstarr, 1);
    KX_Assert(src.depth() == dst.depth() && src.size == dst.size);
    const int coi1 = selectedChannel(srcarr), coi2 = selectedChannel(dstarr);
    if (coi1 || coi2) {
        // A side that selects no channel must have just one, or it would be unclear which is
        // meant.
        KX_Assert((coi1 != 0 || src.channels() == 1) && (coi2 != 0 || dst.channels() == 1));
        // The pair is source channel, then destination channel, both from 0. Channel 2 of a colour
        // image into an array of one channel gives {1, 0}.
        const int pair[] = {indexOfChannel(coi1, src), indexOfChannel(coi2, dst)};
        if (!maskarr) return mixChannels(&src, 1, &dst, 1, pair, 1);
        // mixChannels takes no mask. So the channel goes into a copy of the destination, and
        // copyTo then brings back only the pixels under the mask; the other channels are unchanged
        // in the copy.
        Mat mixed = dst.clone();
        mixChannels(&src, 1, &mixed, 1, pair, 1);
        return mixed.copyTo(dst, operand(maskarr));
    }
    KX_Assert(src.channels() == dst.channels());
    maskarr ? src.copyTo(dst, operand(maskarr)) : src.copyTo(dst);
}

void kxSet(KxArr* arr, KxScalar value, const KxArr* maskarr) {
    ResultMat m(arr);
    if (maskarr)
        m.setTo(fromC(value), operand(maskarr));
    else
        static_cast<Mat&>(m) = fromC(value);
}

void kxSetZero(KxArr* arr) {
    // A sparse array is emptied of its nodes instead of being filled, and must be handled first,
    // as ResultMat refuses it.
    if (KxSparseMat* const sparse = as<KxSparseMat>(arr)) return clearNodes(sparse);
    ResultMat m(arr);
    // The cast is needed because the assignment operator of ResultMat hides those of Mat; the one
    // that takes a Scalar fills the elements in place.
    static_cast<Mat&>(m) = Scalar();
}

void kxFlip(const KxArr* srcarr, KxArr* dstarr, int flipMode) {
    const Mat src = operand(srcarr);
    // Without a destination the source is flipped in place, which is why its const is dropped.
    ResultMat dst(dstarr ? dstarr : const_cast<KxArr*>(srcarr));
    KX_Assert(src.type() == dst.type() && src.size() == dst.size());
    flip(src, dst, flipMode);
}

void kxRepeat(const KxArr* srcarr, KxArr* dstarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // The test for an empty source comes first: it keeps the two remainders from dividing by zero.
    // A source of 2 x 4 fits a destination of 6 x 8 and is repeated 3 times down and 2 times
    // across.
    KX_Check(!src.empty() && src.type() == dst.type() && dst.rows % src.rows == 0 && dst.cols % src.cols == 0,
             "src.type() == dst.type() && dst.rows % src.rows == 0 && dst.cols % src.cols == 0");
    repeat(src, dst.rows / src.rows, dst.cols / src.cols, dst);
}

// ---- Random numbers ----

// The state of a generator is its first and only word. No sequence leads to 0, or out of it: who passes it has not
// chosen a seed.
static RNG& generatorOf(uint64* word) {
    // Without a word of its own the caller shares the generator of theRNG.
    if (!word) return theRNG();
    if (*word == 0) *word = RNG(0).state;
    // The reference lies on the caller's word itself, so drawing numbers advances it and the next
    // call continues the sequence.
    return *reinterpret_cast<RNG*>(word);
}

void kxRandArr(uint64* rng, KxArr* arr, int distType, KxScalar param1, KxScalar param2) {
    ResultMat m(arr);
    // Only a distType of 1 means the normal distribution; every other value is taken as uniform.
    generatorOf(rng).fill(m, distType == 1 ? RNG::NORMAL : RNG::UNIFORM, fromC(param1), fromC(param2));
}
void kxRandShuffle(KxArr* arr, uint64* rng, double iterationFactor) {
    ResultMat m(arr);
    randShuffle(m, iterationFactor, &generatorOf(rng));
}

// ---- Conversion ----

void kxConvertScale(const KxArr* srcarr, KxArr* dstarr, double scale, double shift) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Depths may differ: the destination's type is what convertTo is asked for.
    KX_Assert(src.size == dst.size && src.channels() == dst.channels());
    src.convertTo(dst, dst.type(), scale, shift);
}
void kxConvertScaleAbs(const KxArr* srcarr, KxArr* dstarr, double scale, double shift) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Check(src.size == dst.size && dst.type() == KX_MAKETYPE(KX_8U, src.channels()),
             "src.size == dst.size && dst.type() == KX_8UC(src.channels())");
    convertScaleAbs(src, dst, scale, shift);
}
void kxLUT(const KxArr* srcarr, KxArr* dstarr, const KxArr* lutarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    const Mat lut = operand(lutarr);
    // The depth of the result comes from the table and the number of channels from the source, so
    // a table of floats needs a destination of floats.
    KX_Check(dst.size == src.size && dst.type() == KX_MAKETYPE(lut.depth(), src.channels()),
             "dst.size() == src.size() && dst.type() == KX_MAKETYPE(lut.depth(), src.channels())");
    LUT(src, lut, dst);
}
void kxNormalize(const KxArr* srcarr, KxArr* dstarr, double a, double b, int normType, const KxArr* maskarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    const Mat mask = operand(maskarr);
    KX_Check(dst.size == src.size && src.channels() == dst.channels(),
             "dst.size() == src.size() && src.channels() == dst.channels()");
    // The type of dst is passed on, so the caller's array decides the depth of the result.
    normalize(src, dst, a, b, normType, dst.type(), mask);
}

// ---- Channels. The array in place i stands for channel i. ----

void kxSplit(const KxArr* srcarr, KxArr* dst0, KxArr* dst1, KxArr* dst2, KxArr* dst3) {
    const Mat src = operand(srcarr);
    KxArr* const given[] = {dst0, dst1, dst2, dst3};
    std::vector<Mat> dvec;
    std::vector<int> pairs;
    for (int i = 0; i < 4; i++) {
        if (!given[i]) continue;
        // ResultMat is used for its checks; push_back then keeps just the Mat part, which still
        // points to the caller's elements.
        const ResultMat plane(given[i]);
        KX_Check(plane.size == src.size, "dvec[j].size() == src.size()");
        KX_Check(plane.depth() == src.depth(), "dvec[j].depth() == src.depth()");
        KX_Check(plane.channels() == 1, "dvec[j].channels() == 1");
        KX_Assert(i < src.channels());
        // Planes are numbered without the nulls. With only dst0 and dst2 given, the pairs are {0,
        // 0} and {2, 1}: channel 2 goes to the second plane in dvec.
        pairs.insert(pairs.end(), {i, static_cast<int>(dvec.size())});
        dvec.push_back(plane);
    }
    KX_Check(!dvec.empty(), "nz > 0");
    mixChannels(&src, 1, dvec.data(), dvec.size(), pairs.data(), dvec.size());
}

void kxMerge(const KxArr* src0, const KxArr* src1, const KxArr* src2, const KxArr* src3, KxArr* dstarr) {
    ResultMat dst(dstarr);
    const KxArr* const given[] = {src0, src1, src2, src3};
    std::vector<Mat> svec;
    std::vector<int> pairs;
    for (int i = 0; i < 4; i++) {
        if (!given[i]) continue;
        const Mat plane = operand(given[i]);
        KX_Check(plane.size == dst.size && plane.depth() == dst.depth() && plane.channels() == 1 && i < dst.channels(),
                 "svec[j].size == dst.size && svec[j].depth() == dst.depth() && svec[j].channels() == 1 && i < "
                 "dst.channels()");
        // The reverse of kxSplit: the place in svec comes first, then the channel. With only src1
        // and src3 given, the pairs are {0, 1} and {1, 3}, and no pair names channels 0 and 2 of
        // dst.
        pairs.insert(pairs.end(), {static_cast<int>(svec.size()), i});
        svec.push_back(plane);
    }
    KX_Check(!svec.empty(), "nz > 0");
    mixChannels(svec.data(), svec.size(), &dst, 1, pairs.data(), svec.size());
}

void kxMixChannels(KxArr** src, int srcCount, KxArr** dst, int dstCount, const int* fromTo, int pairCount) {
    // fromTo may be null only if there are no pairs. The counts are checked before the loops and
    // before they become unsigned sizes.
    KX_Require(src && dst && (fromTo || pairCount == 0), Error::NullPointer, "NULL list");
    KX_Require(srcCount >= 0 && dstCount >= 0 && pairCount >= 0, Error::OutOfRange, "Negative count");
    std::vector<Mat> from, to;
    for (int i = 0; i < srcCount; i++) from.push_back(operand(src[i]));
    // Each destination must have its elements already, since mixChannels writes into the arrays it
    // is given.
    for (int i = 0; i < dstCount; i++) to.push_back(ResultMat(dst[i]));
    mixChannels(from.data(), from.size(), to.data(), to.size(), fromTo, pairCount);
}
