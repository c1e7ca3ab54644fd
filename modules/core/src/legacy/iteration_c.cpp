// Walking C arrays together, and stop rules.
#include "core/src/legacy/arrays_c.hpp"

using namespace kx;

namespace {

// Bits of the iterator's flags; each one waives a comparison in requireAlike.
enum Differences { AnyDepth = 1, AnyChannels = 2, AnySize = 4 };

// The number of dimensions must agree whatever is allowed.
void requireAlike(const KxMatND& a, const KxMatND& b, int allowed) {
    constexpr const char* self = "kxInitNArrayIterator";
    KX_RequireIn(self, a.dims == b.dims, Error::UnmatchedSizes, "Number of dimensions is the same for all arrays");
    const bool sameDepth = allowed & AnyDepth || KX_MAT_DEPTH(a.type) == KX_MAT_DEPTH(b.type);
    const bool sameChannels = allowed & AnyChannels || KX_MAT_CN(a.type) == KX_MAT_CN(b.type);
    // If depths may differ, only the channels can have failed, and the other way round; the text
    // follows from that.
    KX_RequireIn(self, sameDepth && sameChannels, Error::UnmatchedFormats,
                 allowed & AnyDepth      ? "Number of channels is not the same for all arrays"
                 : allowed & AnyChannels ? "Depth is not the same for all arrays"
                                         : "Data type is not the same for all arrays");
    for (int i = 0; !(allowed & AnySize) && i < a.dims; i++)
        KX_RequireIn(self, a.dim[i].size == b.dim[i].size, Error::UnmatchedSizes,
                     "Dimension sizes are the same for all arrays");
}

// How many outer dimensions must be stepped one by one: those inside have no gaps and count their bytes in an int.
int countOuterDims(const KxMatND& mat, int atLeast) {
    // A dimension joins the slice if its step equals the bytes gathered so far. For 4-byte
    // elements, sizes 2, 3, 4 and steps 48, 16, 4, this grows 4, 16, 48, 96 and no outer dimension
    // is left; with a middle step of 20 it stops at two.
    int64 bytes = KX_ELEM_SIZE(mat.type);
    int dims = mat.dims;
    while (dims > atLeast && mat.dim[dims - 1].step == bytes) bytes *= mat.dim[--dims].size;
    // A slice too long for an int gives up its outermost dimension.
    return dims == atLeast && bytes > INT_MAX ? dims + 1 : dims;
}

}  // namespace

// Sets up the first slice, which is ready before kxNextNArraySlice is called; process it, then
// step while that returns 1. The iterator keeps the header pointers, so `arrays` and `stubs` must
// outlive the walk.
int kxInitNArrayIterator(int count, KxArr** arrays, const KxArr* mask, KxMatND* stubs, KxNArrayIterator* it,
                         int flags) {
    constexpr int most = sizeof(KxNArrayIterator::headers) / sizeof(KxMatND*);
    constexpr const char* missing = "Some of required array pointers is NULL";
    KX_Require(1 <= count && count <= most, Error::OutOfRange, "Incorrect number of arrays");
    KX_Require(arrays && stubs, Error::NullPointer, missing);
    KX_Require(it, Error::NullPointer, "Iterator pointer is NULL");
    KX_Require(!mask, Error::BadArgument, "Iterator with mask is not supported");

    int outerDims = 0;
    for (int i = 0; i < count; i++) {
        KX_Require(arrays[i], Error::NullPointer, missing);
        int coi;
        const KxMatND* const nd = as<KxMatND>(arrays[i]);
        KxMatND* const header = it->headers[i] = getMatND(arrays[i], &stubs[i], &coi);
        // For a KxMatND the test ends at `nd`, and `coi` is not read.
        KX_Require(nd || coi == 0, Error::BadChannelOfInterest, "COI set is not allowed here");
        if (i > 0) requireAlike(*header, *it->headers[0], flags);
        // The count can only grow, so the slice ends up without gaps in all the arrays.
        outerDims = countOuterDims(*header, outerDims);
        it->sliceStart[i] = static_cast<uchar*>(header->data);
    }

    const KxMatND& first = *it->headers[0];
    it->arrayCount = count;
    it->outerDims = outerDims;
    it->sliceSize = {1, 1};
    // The slice is a single row of elements: sizes 2, 3, 4 with one outer dimension give a width
    // of 12 and 2 slices.
    for (int i = outerDims; i < first.dims; i++) it->sliceSize.width *= first.dim[i].size;
    for (int i = 0; i < outerDims; i++) it->remaining[i] = first.dim[i].size;
    return outerDims;
}

// Counts like an odometer, the innermost outer dimension first. On wrapping, a dimension of size 3
// has moved +1, +1 and then goes back 2, and the next one out advances. When all have wrapped, the
// iterator stands at its start again and 0 is returned.
int kxNextNArraySlice(KxNArrayIterator* it) {
    KX_Require(it, Error::NullPointer, "Iterator pointer is NULL");
    for (int d = it->outerDims - 1; d >= 0; d--) {
        const int size = it->headers[0]->dim[d].size;
        const bool wraps = --it->remaining[d] <= 0;
        for (int i = 0; i < it->arrayCount; i++)
            it->sliceStart[i] += static_cast<ptrdiff_t>(wraps ? 1 - size : 1) * it->headers[i]->dim[d].step;
        if (!wraps) return 1;
        it->remaining[d] = size;
    }
    return 0;
}

// Returns criteria with both flags set, the missing one filled from the defaults: type 1 with
// maxIter 10 keeps the 10 and takes defaultEps.
KxTermCriteria kxCheckTermCriteria(KxTermCriteria criteria, double defaultEps, int defaultMaxIter) {
    constexpr int steps = 1, accuracy = 2;
    const int type = criteria.type;
    KX_Require((type & ~(steps | accuracy)) == 0, Error::BadArgument, "Unknown type of term criteria");
    KX_Require(!(type & steps) || criteria.maxIter > 0, Error::BadArgument,
               "Iterations flag is set and maximum number of iterations is <= 0");
    KX_Require(!(type & accuracy) || !(criteria.epsilon < 0), Error::BadArgument,
               "Accuracy flag is set and epsilon is < 0");
    KX_Require(type != 0, Error::BadArgument,
               "Neither accuracy nor maximum iterations number flags are set in criteria type");
    const int maxIter = type & steps ? criteria.maxIter : defaultMaxIter;
    const double epsilon = type & accuracy ? criteria.epsilon : defaultEps;
    // The defaults are not checked above, so they are raised here to at least one iteration and an
    // epsilon of zero.
    return {steps | accuracy, std::max(1, maxIter), static_cast<float>(std::max(0.0, epsilon))};
}
