// The discrete Fourier transform of arrays: a pass along the rows and one along the columns, in either order.
#include <cmath>
#include <optional>

#include "core/src/arrays/outputs.hpp"
#include "core/src/transforms/lines.hpp"
#include "kestrix2/core/hal/transforms.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

namespace {

// One pass over lines, each of which is loaded as a whole before its result is stored.
//
// Real lines have packed spectra: the real frequency 0, then complex ones, at the end for an even length a real one.
template <class T>
class Pass {
public:
    // For complex lines, for real ones or both.
    Pass(int length, bool inverse_, T scale_, bool ofComplex, bool ofReal)
        : n(length), inverse(inverse_), scale(scale_) {
        // The transforms are made only for the kinds of line the pass was told of. Calling a
        // method of the other kind would read an empty optional.
        if (ofComplex) full.emplace(n);
        if (ofReal) real.emplace(n);
    }

    // The transform may end in either half of the workspace, so what is stored is what run
    // returns, not a fixed buffer. The scale is applied while storing.
    void complexLines(const Lines<const T>& src, const Lines<T>& dst) const {
        each(src, [&](int first, int count, int lanes, Workspace<T>& scratch) {
            load(src.at(first, count), n, scratch.first(), lanes);
            store(run(*full, scratch, lanes), dst.at(first, count), n, lanes, scale);
        });
    }

    // Real values to a packed spectrum, or packed to real.
    void realLines(const Lines<const T>& src, const Lines<T>& dst) const {
        each(src, [&](int first, int count, int lanes, Workspace<T>& scratch) {
            const Lines<const T> from = src.at(first, count);
            const Lines<T> to = dst.at(first, count);
            // The inverse direction reads the packed form and writes plain values; the forward one
            // does the opposite.
            if (inverse) {
                loadPacked(from, scratch.first(), lanes);
                storeValues(runReal(scratch, lanes), to, lanes);
            } else {
                loadValues(from, scratch.first(), lanes);
                const Split<T> x = runReal(scratch, lanes);
                // For n = 6 the packed line is the real frequency 0, frequencies 1 and 2 as pairs
                // in places 1 to 4, and the real frequency 3 in place 5. For n = 5 it ends after
                // the pairs.
                store(x, to, 1, lanes, scale);
                store(x + lanes, to.pairs(1), (n - 1) / 2, lanes, scale);
                if (n % 2 == 0) store(x + ptrdiff_t(n / 2) * lanes, to.from(n - 1), 1, lanes, scale);
            }
        });
    }

    // Real values and the first half of a complex spectrum.
    void realToHalf(const Lines<const T>& src, const Lines<T>& dst) const {
        each(src, [&](int first, int count, int lanes, Workspace<T>& scratch) {
            loadValues(src.at(first, count), scratch.first(), lanes);
            // The remaining frequencies are conjugates of these, so n / 2 + 1 suffice: 5 for n =
            // 8, 3 for n = 5. Filling in the rest is left to the caller.
            store(runReal(scratch, lanes), dst.at(first, count), n / 2 + 1, lanes, scale);
        });
    }
    void halfToReal(const Lines<const T>& src, const Lines<T>& dst) const {
        each(src, [&](int first, int count, int lanes, Workspace<T>& scratch) {
            const Split<T> x = scratch.first();
            load(src.at(first, count), n / 2 + 1, x, lanes);
            // The spectrum of real values has no imaginary part at frequency 0, nor at n / 2 for
            // an even length. The input may hold something there, which must not enter the
            // transform.
            std::fill_n(x.im, lanes, T(0));
            if (n % 2 == 0) std::fill_n(x.im + ptrdiff_t(n / 2) * lanes, lanes, T(0));
            storeValues(runReal(scratch, lanes), dst.at(first, count), lanes);
        });
    }

private:
    template <class F>
    void each(const Lines<const T>& src, F f) const {
        // One workspace serves all groups of lines in a call. It is local, so calls at the same
        // time don't disturb each other. A single line needs the room of one lane only.
        Workspace<T> scratch(n, src.count == 1 ? 1 : simd::Vec<T>::lanes);
        inLanes<T>(src.count, [&](int first, int count, int lanes) { f(first, count, lanes, scratch); });
    }
    template <class Transform>
    Split<T> run(const Transform& transform, Workspace<T>& scratch, int lanes) const {
        return inverse ? transform.inverse(scratch.first(), scratch.second(), lanes)
                       : transform.forward(scratch.first(), scratch.second(), lanes);
    }
    Split<T> runReal(Workspace<T>& scratch, int lanes) const { return run(*real, scratch, lanes); }
    // An even length is folded: values 0 and 1 become one complex number, 2 and 3 the next, n / 2
    // in all. An odd length can't be paired and is loaded value by value. storeValues unfolds in
    // the same way.
    void loadValues(const Lines<const T>& src, Split<T> to, int lanes) const {
        n % 2 == 0 ? load(src.pairs(), n / 2, to, lanes) : load(src, n, to, lanes);
    }
    void storeValues(Split<T> from, const Lines<T>& dst, int lanes) const {
        n % 2 == 0 ? store(from, dst.pairs(), n / 2, lanes, scale) : store(from, dst, n, lanes, scale);
    }
    // Reads the layout that the forward branch of realLines writes, so the two must change
    // together.
    void loadPacked(const Lines<const T>& src, Split<T> x, int lanes) const {
        load(src, 1, x, lanes);
        load(src.pairs(1), (n - 1) / 2, x + lanes, lanes);
        if (n % 2 == 0) load(src.from(n - 1), 1, x + ptrdiff_t(n / 2) * lanes, lanes);
    }

    const int n;
    const bool inverse;
    const T scale;
    std::optional<Fourier<T>> full;
    std::optional<RealFourier<T>> real;
};

// Plans up to two passes, and the second works in place on the destination. Which one comes first
// depends on the kind of data: real input is transformed by rows first, and real output of an
// inverse is finished by rows last.
template <class T>
class Dft2D : public hal::DFT2D {
public:
    // A number of nonzero rows outside 1 to height - 1 means all rows.
    Dft2D(int width_, int height_, int srcChannels, int dstChannels, int flags, int nonzeroRows)
        : width(width_),
          height(height_),
          srcCn(srcChannels),
          dstCn(dstChannels),
          inverse(flags & DFT_INVERSE),
          rowCount(0 < nonzeroRows && nonzeroRows < height ? nonzeroRows : height) {
        // A single column skips the row pass, unless there would be no pass at all. So at least
        // one of the two exists.
        const bool byRow = flags & DFT_ROW_WISE, byRows = width > 1 || height == 1 || byRow,
                   byColumns = height > 1 && !byRow;
        // The product is taken as double because it may not fit an int. For 4 by 2 values the
        // scale is 1 / 8, or 1 / 4 by rows.
        const T scale = flags & DFT_SCALED ? static_cast<T>(1 / (byRow ? width : double(width) * height)) : T(1);
        // The scale must be applied once, so it goes to the pass that runs last and the other gets
        // 1. This has to agree with the order chosen in apply.
        const bool isComplex = srcCn == 2 && dstCn == 2, rowsLast = !byColumns || (inverse && dstCn == 1);
        if (byRows) rowPass.emplace(width, inverse, rowsLast ? scale : T(1), isComplex, !isComplex);
        // Columns inside a packed or half spectrum are complex even for real data, so the complex
        // transform is made in any case. The real one serves the outer columns when both sides
        // have one channel.
        if (byColumns)
            columnPass.emplace(height, inverse, rowsLast && byRows ? T(1) : scale, true, srcCn == 1 && dstCn == 1);
    }

    void apply(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep) override {
        const Side<const T> from = {reinterpret_cast<const T*>(src), ptrdiff_t(srcStep / sizeof(T)), srcCn};
        const Side<T> to = {reinterpret_cast<T*>(dst), ptrdiff_t(dstStep / sizeof(T)), dstCn};
        // The first pass leaves its result in the destination with dstCn channels, and the second
        // reads it from there.
        const Side<const T> between = {to.data, to.step, dstCn};
        if (!rowPass) {
            columns(from, to);
        } else if (!columnPass) {
            rows(from, to);
        } else if (inverse && dstCn == 1) {
            // Columns come first because the rows turn the spectrum into real values, after which
            // no complex columns would be left.
            columns(from, to);
            rows(between, to);
        } else {
            rows(from, to);
            columns(between, to);
        }
    }

private:
    template <class U>
    struct Side {
        // Lines take the distance between values, that from a real part to its imaginary part,
        // which is 0 for real data, then the distance between lines and their number.
        Lines<U> rows(int count) const { return {data, cn, cn - 1, step, count}; }
        Lines<U> columns(int count) const { return {data, step, cn - 1, cn, count}; }

        U* data;
        ptrdiff_t step;
        int cn;
    };

    void rows(const Side<const T>& src, const Side<T>& dst) const {
        const Lines<const T> from = src.rows(rowCount);
        const Lines<T> to = dst.rows(rowCount);
        // The channels are those of the sides passed in, not of the plan: after a column pass from
        // complex to real, the rows see one channel on both sides and read packed spectra.
        if (src.cn == 2 && dst.cn == 2) {
            rowPass->complexLines(from, to);
        } else if (src.cn == 1 && dst.cn == 1) {
            rowPass->realLines(from, to);
        } else if (inverse) {
            rowPass->halfToReal(from, to);
        } else {
            rowPass->realToHalf(from, to);
            // If columns follow, they need just the first half of each row, and the mirroring
            // waits until they are done.
            for (int y = 0; y < rowCount && !columnPass; y++) mirror(to.data + y * to.next, to.data + y * to.next);
        }
        // Before a column pass these are the transforms of rows taken to be zero. After one, they
        // are output rows that are not computed.
        for (int y = rowCount; y < height; y++) std::fill_n(dst.data + y * dst.step, ptrdiff_t(width) * dst.cn, T(0));
    }

    void columns(const Side<const T>& src, const Side<T>& dst) const {
        if (srcCn == 2 && dstCn == 2) return columnPass->complexLines(src.columns(width), dst.columns(width));
        if (srcCn == 1 && dstCn == 2) {
            // For width 8, columns 0 to 4 are transformed, and columns 5 to 7 follow from them.
            columnPass->complexLines(src.columns(width / 2 + 1), dst.columns(width / 2 + 1));
            for (int y = 0; y < height; y++)
                mirror(dst.data + (height - y) % height * dst.step, dst.data + y * dst.step);
            return;
        }
        // The result is packed along the rows: one or two real columns, between them complex ones.
        const int pairs = (width - 1) / 2, ends = width % 2 == 0 ? 2 : 1;
        // For width 6, columns 0 and 5 are real and 1 to 4 form two complex ones. For width 5 just
        // column 0 is real. The distance of width - 1 between lines leads from the first column to
        // the last.
        const Lines<T> real = {dst.data, dst.step, 0, width - 1, ends};
        if (srcCn == 1)
            columnPass->realLines({src.data, src.step, 0, width - 1, ends}, real);
        else
            columnPass->complexLines({src.data, src.step, 1, width / 2 * 2, ends}, real);
        // Skips frequency 0 in the source, which takes one number if packed and two if complex.
        columnPass->complexLines({src.data + srcCn, src.step, 1, 2, pairs}, {dst.data + 1, dst.step, 1, 2, pairs});
    }

    // The second half of a row from the conjugates of the first half of another one.
    void mirror(const T* from, T* to) const {
        // Stops before the middle, so a row can be mirrored onto itself. For width 6, frequencies
        // 5 and 4 come from 1 and 2, and 3 is left alone.
        for (int k = 1; 2 * k < width; k++) {
            to[2 * (width - k)] = from[2 * k];
            to[2 * (width - k) + 1] = -from[2 * k + 1];
        }
    }

    const int width, height, srcCn, dstCn;
    const bool inverse;
    const int rowCount;
    std::optional<Pass<T>> rowPass, columnPass;
};

// Transforms one line per call by a single pass. The flags fixed at creation choose which of the
// four kinds of line it is.
template <class T>
class Dft1D : public hal::DFT1D {
public:
    Dft1D(int length, int count, int flags)
        : inverse(flags & DFT_INVERSE),
          real(flags & hal::DFT_REAL && !(flags & hal::DFT_COLUMNS)),
          half(flags & hal::DFT_HALF_SPECTRUM),
          pass(length, inverse, scale(length, count, flags), !real, real) {}

    void apply(const uchar* src_, uchar* dst_) override {
        const T* const src = reinterpret_cast<const T*>(src_);
        T* const dst = reinterpret_cast<T*>(dst_);
        // With complex lines, the flag for half spectra has no effect.
        if (!real)
            pass.complexLines({src, 2, 1, 0, 1}, {dst, 2, 1, 0, 1});
        else if (!half)
            pass.realLines({src, 1, 0, 0, 1}, {dst, 1, 0, 0, 1});
        else if (inverse)
            pass.halfToReal({src, 2, 1, 0, 1}, {dst, 1, 0, 0, 1});
        else
            pass.realToHalf({src, 1, 0, 0, 1}, {dst, 2, 1, 0, 1});
    }

private:
    static T scale(int length, int count, int flags) {
        // When another stage follows, the factor is left to that one, or it would be applied
        // twice.
        if (!(flags & DFT_SCALED) || flags & hal::DFT_STAGE_FOLLOWS) return 1;
        const bool alone = flags & DFT_ROW_WISE && !(flags & hal::DFT_COLUMNS);
        // For length 8 and count 4 this is 1 / 8 for rows on their own and 1 / 32 for a transform
        // in two dimensions.
        return static_cast<T>(1 / (double(length) * (alone ? 1 : count)));
    }

    // These must stay before the pass, because members are initialized in the order of declaration
    // and its constructor arguments use them.
    const bool inverse, real, half;
    const Pass<T> pass;
};

// Of no values.
class Nothing : public hal::DFT1D, public hal::DFT2D {
    void apply(const uchar*, uchar*) override {}
    void apply(const uchar*, size_t, uchar*, size_t) override {}
};

}  // namespace

std::shared_ptr<hal::DFT1D> hal::DFT1D::create(int length, int count, int depth, int flags, bool*) {
    KX_Assert(length >= 0 && (depth == KX_32F || depth == KX_64F));
    // Callers get a plan they can apply as usual, and no transform of length 0 is built.
    if (length == 0) return std::make_shared<Nothing>();
    if (depth == KX_32F) return std::make_shared<Dft1D<float>>(length, count, flags);
    return std::make_shared<Dft1D<double>>(length, count, flags);
}

std::shared_ptr<hal::DFT2D> hal::DFT2D::create(int width, int height, int depth, int srcChannels, int dstChannels,
                                               int flags, int nonzeroRows) {
    // A single column has no row pass that could leave rows out.
    KX_Require(width != 1 || nonzeroRows < 1, Error::NotImplemented,
               "This mode (using nonzero_rows with a single-column matrix) breaks the function's logic, so it is "
               "prohibited.\nFor fast convolution/correlation use 2-column matrix or single-row matrix instead");
    KX_Assert(depth == KX_32F || depth == KX_64F);
    const bool inverse = flags & DFT_INVERSE;
    // Channels may differ only from real to complex going forward, 1 to 2, and from complex to
    // real in the inverse, 2 to 1.
    KX_Assert(srcChannels == dstChannels ? srcChannels == 1 || srcChannels == 2
                                         : srcChannels == 1 + inverse && dstChannels == 2 - inverse);
    if (width <= 0 || height <= 0) return std::make_shared<Nothing>();
    if (depth == KX_32F)
        return std::make_shared<Dft2D<float>>(width, height, srcChannels, dstChannels, flags, nonzeroRows);
    return std::make_shared<Dft2D<double>>(width, height, srcChannels, dstChannels, flags, nonzeroRows);
}

void dft(InputArray _src, OutputArray _dst, int flags, int nonzeroRows) {
    Mat src = _src.getMat();
    const int type = src.type(), depth = src.depth(), cn = src.channels();
    KX_Assert(type == KX_32FC1 || type == KX_32FC2 || type == KX_64FC1 || type == KX_64FC2);
    KX_Assert(!((flags & DFT_COMPLEX_INPUT) && src.channels() != 2));
    KX_Assert(src.dims <= 2);
    const bool inverse = flags & DFT_INVERSE;
    // A request for real output counts just in the inverse and one for complex output just going
    // forward. Otherwise the result has the channels of the source, so one real channel going
    // forward gives a packed spectrum.
    const int dstCn = inverse && flags & DFT_REAL_OUTPUT ? 1 : !inverse && flags & DFT_COMPLEX_OUTPUT ? 2 : cn;
    if (src.empty()) return void(createOutput(_dst, src, KX_MAKETYPE(depth, dstCn), {}));
    // The choice of channels is already settled in cn and dstCn, so just the lowest three flag
    // bits are passed on. A mode that is refused fails here, before the output is created.
    const auto plan = hal::DFT2D::create(src.cols, src.rows, depth, cn, dstCn, flags & 7, nonzeroRows);
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(depth, dstCn), {&src});
    plan->apply(src.data, src.step, dst.data, dst.step);
}

void idft(InputArray src, OutputArray dst, int flags, int nonzeroRows) {
    // The inverse does not imply scaling: without DFT_SCALED, a transform there and back
    // multiplies the values by their number.
    dft(src, dst, flags | DFT_INVERSE, nonzeroRows);
}

}  // namespace kx
