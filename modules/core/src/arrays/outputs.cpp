/*
 * Prepares the array a result is written to, and clones those inputs that would be lost or
 * overwritten by it. A Mat that already fits is returned as it is; otherwise inputs in the memory
 * about to be given up are cloned first, and then the output is created. Only afterwards is each
 * input compared with the result. Clones replace the inputs through the given pointers, so callers
 * must read them after the call.
 */
#include "core/src/arrays/outputs.hpp"

namespace kx {

namespace {

void saveFromRelease(OutputArray out, int dims, const int* sizes, int type, Inputs inputs) {
    const bool isVector = out.kind() == _InputArray::STD_VECTOR_VALUES;
    if (!isVector && !out.isMat()) return;
    const Mat held = out.getMat();
    // Nothing is given up if the output already fits.
    if (held.type() == type && held.dims == dims && std::equal(sizes, sizes + dims, held.size.p)) return;
    for (Mat* in : inputs) saveFromRelease(held, *in);
}

Mat create(OutputArray out, int dims, const int* _sizes, int type, Inputs inputs) {
    if (out.isMat()) {
        const Mat& held = *static_cast<const Mat*>(out.getObj());
        if (held.data && held.type() == type && held.dims == dims && std::equal(_sizes, _sizes + dims, held.size.p))
            return held;
    }
    KX_Check(dims <= KX_MAX_DIM, "0 <= d && d <= KX_MAX_DIM && _sizes");
    int sizes[KX_MAX_DIM];  // an input may lose those of its own
    std::copy(_sizes, _sizes + dims, sizes);
    saveFromRelease(out, dims, sizes, type, inputs);
    if (dims == 0)  // the type counts all the same
        out.create(Size(), type);
    else
        out.create(dims, sizes, type);
    const Mat m = out.getMat();
    // A vector asked for 5x1 may come back as 1x5 and is then reshaped to 5 rows.
    return dims == 2 && m.rows != sizes[0] && !m.empty() ? m.reshape(0, sizes[0]) : m;
}

}  // namespace

Mat createOutput(OutputArray out, const Mat& like, int type, Inputs inputs) {
    const Mat result = create(out, like.dims, like.size.p, type, inputs);
    for (Mat* in : inputs)
        if (disturbs(result, *in)) *in = in->clone();
    return result;
}

Mat createOutput(OutputArray out, int dims, const int* sizes, int type, Inputs inputs) {
    const Mat result = create(out, dims, sizes, type, inputs);
    for (Mat* in : inputs)
        if (overlaps(result, *in)) *in = in->clone();
    return result;
}

Mat createOutput(OutputArray out, int rows, int cols, int type, Inputs inputs) {
    const int sizes[] = {rows, cols};
    return createOutput(out, 2, sizes, type, inputs);
}

Mat createMasked(OutputArray out, const Mat& like, int type, Mat& mask, Inputs inputs) {
    // Asked before the output changes. An empty mask leaves nothing out, so no zeros are needed.
    const bool kept = mask.empty() || (out.sameSize(like) && out.type() == type);
    if (!kept) saveFromRelease(out, like.dims, like.size.p, type, {&mask});
    Mat result = createOutput(out, like, type, inputs);
    // The mask is copied before the zeros are written, which could reach it.
    if (disturbs(result, mask)) mask = mask.clone();
    if (!kept) result = Scalar();
    return result;
}

}  // namespace kx
