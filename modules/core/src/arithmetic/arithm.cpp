// Element-wise arithmetic on whole arrays: which operand is what, and the way through memory.
//
// Where both operands and the result have the type that the kernel works in, it runs straight from array to array.
// Everything else (scalars, masks, conversions) goes block by block through buffers.
#include "kestrix2/core/arithm.hpp"

#include "core/src/arithmetic/arithm_kernels.hpp"
#include "core/src/arithmetic/precision.hpp"
#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/copying/lut.hpp"
#include "core/src/copying/scalars.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/hal/arithm.hpp"

namespace kx {

namespace {

// How a call is to be computed.
struct Operation {
    BinaryFunc kernel;
    void* params;
    int type;              // of the elements that the kernel reads
    int result;            // and of those it writes
    int width;             // what it counts in an element: channels or bytes
    bool scalar = false;   // the second operand is one,
    bool swapped = false;  // and stood first
    bool grouped = false;  // what becomes of a value depends on its place in groups of up to 4
    bool whole = false;    // floating-point operands are rounded to whole numbers, though the kernel reads doubles
};

// Rounds as the conversion to an integer does, but keeps numbers of any size.
template <class T>
void readWhole(const uchar* src, size_t sstep, const uchar*, size_t, uchar* dst, size_t dstep, int width, int height,
               void*) {
    const bool awayFromZero = std::is_same_v<T, double> && width >= 8;
    for (int y = 0; y < height; y++) {
        const T* const s = reinterpret_cast<const T*>(src + y * sstep);
        double* const d = reinterpret_cast<double*>(dst + y * dstep);
        for (int i = 0; i < width; i++) {
            const double v = s[i] == s[i] ? s[i] : 0;
            d[i] = awayFromZero ? std::round(v) : std::rint(v);
        }
    }
}

// Rows of an array or in a buffer.
struct Place {
    uchar* data;
    size_t step;
};

// Block by block. An empty mask selects everything.
void runInBlocks(const Operation& op, const Mat& src1, const Mat& src2, const Mat& dst, const Mat& mask) {
    const int cn = KX_MAT_CN(op.type);
    const size_t wsz = KX_ELEM_SIZE(op.type);
    const size_t length = std::min(blockLength(op.whole ? wsz / 2 : wsz), src1.total());  // whole: as for integers
    Scratch<3> work(std::max<size_t>(length, 1) * wsz);

    const auto converter = [&op](int from, int to) {
        if (op.whole && KX_MAT_DEPTH(from) == KX_32F) return BinaryFunc(readWhole<float>);
        if (op.whole && KX_MAT_DEPTH(from) == KX_64F) return BinaryFunc(readWhole<double>);
        return KX_MAT_DEPTH(from) == KX_MAT_DEPTH(to) ? nullptr : getConvertFunc(from, to);
    };
    const BinaryFunc read1 = converter(src1.type(), op.type), read2 = converter(src2.type(), op.type);
    const BinaryFunc write = KX_MAT_DEPTH(op.result) == dst.depth() ? nullptr : getConvertFunc(op.result, dst.type());
    const bool masked = !mask.empty();
    size_t esz = dst.elemSize();
    const BinaryFunc copyMask = masked ? getCopyMaskFunc(esz) : nullptr;
    if (op.scalar) convertAndUnrollScalar(src2, op.type, work[1], length);
    if (op.scalar && op.whole)  // as in a short row, halves to the even number
        for (double *v = reinterpret_cast<double*>(work[1]), *end = v + length * cn; v < end; v++) *v = std::rint(*v);

    // Takes rows no longer than a block, as many in a call as a block has room for. An array beside a scalar of the
    // kernel's own type needs no buffer, so that one call takes them all.
    const bool direct = op.scalar && !masked && !read1 && !write;
    const auto runRows = [&](const Rows<4>& p) {
        const int most = direct ? p.height : static_cast<int>(length) / p.width;
        for (int y = 0, rows; y < p.height; y += rows) {
            rows = std::min(most, p.height - y);
            const auto array = [&](int i) { return Place{p.data[i] + y * p.step[i], p.step[i]}; };
            const auto buffer = [&](int i) { return Place{work[i], p.width * wsz}; };
            const auto convert = [&](BinaryFunc f, Place from, Place to) {
                if (!f) return from;
                f(from.data, from.step, nullptr, 0, to.data, to.step, p.width * cn, rows, nullptr);
                return to;
            };
            const Place d = array(2), m = array(3);
            Place a = convert(read1, array(0), buffer(0));
            Place b = op.scalar ? Place{work[1], 0} : convert(read2, array(1), buffer(1));
            if (op.swapped) std::swap(a, b);
            Place r = masked || write ? buffer(2) : d;
            op.kernel(a.data, a.step, b.data, b.step, r.data, r.step, p.width * op.width, rows, op.params);
            r = convert(write, r, masked ? buffer(0) : d);
            if (masked) copyMask(r.data, r.step, m.data, m.step, d.data, d.step, p.width, rows, &esz);
        }
    };
    const Mat& second = op.scalar ? src1 : src2;
    const size_t sizes[] = {src1.elemSize(), second.elemSize(), esz, masked};
    forRows(
        [&](const Rows<4>& p) {
            if (p.width <= static_cast<int>(length)) return runRows(p);
            for (int y = 0; y < p.height; y++)
                for (int x = 0; x < p.width;) {  // blocks are rows too
                    Rows<4> blocks;
                    blocks.width = std::min(static_cast<int>(length), p.width - x);
                    blocks.height = (p.width - x) / blocks.width;
                    for (int i = 0; i < 4; i++) {
                        blocks.data[i] = p.data[i] + y * p.step[i] + x * sizes[i];
                        blocks.step[i] = blocks.width * sizes[i];
                    }
                    runRows(blocks);
                    x += blocks.width * blocks.height;
                }
        },
        src1, second, dst, mask);
}

constexpr int maxByteChannels = 4;

// Whether an operation with a scalar is better done by runOnBytes. Sums are computed faster, unless they are rounded to
// the type of the array. Groups are whole in a whole block, but for 3 channels.
bool isForBytes(const Operation& op, const Mat& src, const Mat& dst) {
    const int cn = src.channels();
    const bool isSum = !op.params;
    return src.elemSize1() == 1 && cn <= maxByteChannels && src.total() >= (isSum ? 6000 : 2000) &&
           (!isSum || src.type() == dst.type()) && (src.type() != op.type || dst.type() != op.result) &&
           !(cn == 3 && op.grouped);
}

// Reads the results from a table, made of those for all 256 bytes. Mostly they follow a line, which is computed faster.
void runOnBytes(const Operation& op, const Mat& src, const Mat& scalar, const Mat& dst) {
    const int cn = src.channels(), type = src.type(), dtype = dst.type();
    uchar bytes[256 * maxByteChannels], table[sizeof bytes * sizeof(double)], line[sizeof bytes];
    for (int i = 0; i < 256 * cn; i++) bytes[i] = static_cast<uchar>(i / cn);
    runInBlocks(op, Mat(1, 256, type, bytes), scalar, Mat(1, 256, dtype, table), Mat());

    float slope[24], offset[24];
    bool isLine = type == dtype && src.depth() == KX_8U;
    if (isLine) {
        uchar ends[2 * maxByteChannels] = {0, 0, 0, 0, 255, 255, 255, 255};
        double results[2 * maxByteChannels];
        runInBlocks(op, Mat(1, 2, type, ends + maxByteChannels - cn), scalar, Mat(1, 2, KX_64FC(cn), results), Mat());
        for (int i = 0; i < 24; i++) {
            const double first = results[i % cn], last = results[cn + i % cn];
            slope[i] = static_cast<float>((last - first) / 255);
            offset[i] = static_cast<float>(first + 0x1p-15);  // halves are rounded up
        }
        scaleBytes(bytes, line, 256 * cn, slope, offset);
        isLine = std::memcmp(line, table, 256 * cn) == 0;
    }

    const int length = static_cast<int>(blockLength(KX_ELEM_SIZE(op.type)));
    forRows(
        [&](Rows<2> p) {
            // A last block of less than 8 values is rounded in another way.
            int rest = p.width % length;
            if (rest * cn >= 8 && !op.grouped) rest = 0;
            p.width -= rest;
            if (isLine) {
                forShortRows(p.data[0], p.step[0], p.data[1], p.step[1], 0, p.width * cn, p.height,
                             [&](const uchar* s, uchar* d, int, int n) { scaleBytes(s, d, n, slope, offset); });
            } else {
                lookUp(p, cn, table, dst.elemSize1(), true);
            }
            const auto restOf = [&](int i, const Mat& m) {
                return Mat(p.height, rest, m.type(), p.data[i] + p.width * m.elemSize(), p.step[i]);
            };
            if (rest) runInBlocks(op, restOf(0, src), scalar, restOf(1, dst), Mat());
        },
        src, dst);
}

void run(const Operation& op, const Mat& src1, const Mat& src2, const Mat& dst, const Mat& mask) {
    if (op.scalar && mask.empty() && isForBytes(op, src1, dst)) return runOnBytes(op, src1, src2, dst);
    if (op.scalar || !mask.empty() || src1.type() != op.type || src2.type() != op.type || dst.type() != op.result)
        return runInBlocks(op, src1, src2, dst, mask);
    forRows(
        [&](const Rows<3>& p) {
            op.kernel(p.data[0], p.step[0], p.data[1], p.step[1], p.data[2], p.step[2], p.width * op.width, p.height,
                      op.params);
        },
        src1, src2, dst);
}

// Whether both or neither of two operands are fixed matrices, which stand for scalars beside an array.
bool areAlike(int kindA, int kindB) { return (kindA == _InputArray::MATX_VALUE) == (kindB == _InputArray::MATX_VALUE); }

// Whether `a` is a scalar beside the array `b`. Doubles may be either: four of them are the array beside a number like
// them, and any are beside an array that holds nothing.
bool isScalar(const Mat& a, int kindA, const Mat& b, int kindB) {
    const bool besideNumber = b.type() == KX_64F && b.total() == 1 && a.total() > 1;
    const bool isArray = areAlike(kindA, kindB) && (besideNumber || b.empty());
    return !isArray && checkScalar(a, b.type(), kindA, kindB);
}

// Whether two operands that keep their type are arrays to be taken element by element.
bool areArrays(const Mat& a, int kindA, const Mat& b, int kindB) {
    return areAlike(kindA, kindB) && a.size == b.size && a.type() == b.type();
}

// The most frequent call, often on a few values, takes no detour and copies no header: two `Mat`s of one size and type,
// and one that fits as destination. False if the arguments are others. `result` is the depth that the kernel writes, -1
// for that of the sources.
bool runDirectly(InputArray _src1, InputArray _src2, OutputArray _dst, const BinaryFunc* table, bool bitwise,
                 void* params, int result = -1) {
    if (!_src1.isMat() || !_src2.isMat() || !_dst.isMat()) return false;
    const Mat &a = *static_cast<const Mat*>(_src1.getObj()), &b = *static_cast<const Mat*>(_src2.getObj()),
              &d = *static_cast<const Mat*>(_dst.getObj());
    const int type = a.type(), dtype = result < 0 ? type : KX_MAKETYPE(result, KX_MAT_CN(type));
    const auto fits = [&a](const Mat& m, int t) {
        return m.dims == 2 && m.rows == a.rows && m.cols == a.cols && m.type() == t;
    };
    const BinaryFunc kernel = table[bitwise ? 0 : KX_MAT_DEPTH(type)];
    if (!fits(a, type) || !fits(b, type) || !fits(d, dtype) || !kernel || disturbs(d, a) || disturbs(d, b))
        return false;

    int64 width = int64(a.cols) * (bitwise ? KX_ELEM_SIZE(type) : KX_MAT_CN(type));
    int height = a.rows;
    if (a.isContinuous() && b.isContinuous() && d.isContinuous()) {
        width *= height;
        height = 1;
    }
    if (width > INT_MAX) return false;
    if (width > 0) kernel(a.data, a.step, b.data, b.step, d.data, d.step, static_cast<int>(width), height, params);
    return true;
}

// ---- Arithmetic ----

void arithm_op(InputArray _src1, InputArray _src2, OutputArray _dst, InputArray _mask, int dtype,
               const KernelTable& table, void* params = nullptr) {
    if (dtype < 0 && _mask.kind() == _InputArray::NO_ARRAY &&
        runDirectly(_src1, _src2, _dst, table.kernels, false, params))
        return;

    Mat src1 = _src1.getMat(), src2 = _src2.getMat();
    Mat mask = takeOptional(_mask);
    const int kind1 = _src1.kind(), kind2 = _src2.kind(), type1 = src1.type(), type2 = src2.type();
    const auto isScalar1 = [&] { return isScalar(src1, kind1, src2, kind2); };
    const auto isScalar2 = [&] { return isScalar(src2, kind2, src1, kind1); };

    // A number or a fixed column of four beside an array is a scalar, beside another one of its type an array.
    const auto isValue = [](const Mat& m, int kind) {
        return kind == _InputArray::MATX_VALUE && m.cols == 1 && (m.rows == 1 || m.rows == 4);
    };
    bool arrays = src1.dims > 2 ? src1.dims == src2.dims : src1.size == src2.size;
    if (isValue(src1, kind1) || isValue(src2, kind2))
        arrays = arrays && type1 == type2 && (kind1 == kind2 || (src1.channels() == 1 && isScalar1() == isScalar2()));
    else
        arrays = arrays && src1.channels() == src2.channels();

    bool swapped = false;
    if (!arrays) {
        swapped = isScalar1();
        KX_Require(swapped || isScalar2(), Error::UnmatchedSizes,
                   "The operation is neither 'array op array' (where arrays have the same size and the same number of "
                   "channels), nor 'array op scalar', nor 'scalar op array'");
        if (swapped) std::swap(src1, src2);
        KX_Check(src2.type() == KX_64F && (src2.rows == 1 || src2.rows == 4),
                 "type2 == KX_64F && (sz2.height == 1 || sz2.height == 4)");
    }

    const int cn = src1.channels();
    int depth = src1.depth();
    if (dtype >= 0) {
        // a destination whose type is fixed to that of both arrays keeps it
        if (!arrays || type1 != type2 || !_dst.fixedType() || _dst.type() != type1) depth = KX_MAT_DEPTH(dtype);
    } else if (_dst.fixedType()) {
        depth = _dst.depth();
    } else {
        // of two frames that aren't there, one may come from a filter to floats and the other from nowhere
        KX_Require(!arrays || type1 == type2 || src1.empty(), Error::BadArgument,
                   "When the input arrays in add/subtract/multiply/divide functions have different types, the output "
                   "array type must be explicitly specified");
    }
    const auto [source, result, func, whole] = choosePrecision(table, src1, src2, !arrays, depth, params);
    KX_Check(mask.empty() || ((mask.type() == KX_8UC1 || mask.type() == KX_8SC1) && mask.size == src1.size),
             "(mtype == KX_8UC1 || mtype == KX_8SC1) && _mask.sameSize(*psrc1)");
    KX_Assert(func != 0);
    KX_CheckIn("init", !arrays || src1.size == src2.size, "A.size == arrays[i0]->size");

    const Mat dst = createMasked(_dst, src1, KX_MAKETYPE(depth, cn), mask, {&src1, &src2});
    const bool grouped = source == table.groupedDepth;
    run({func, params, KX_MAKETYPE(source, cn), KX_MAKETYPE(result, cn), cn, !arrays, swapped, grouped, whole}, src1,
        src2, dst, mask);
}

// ---- Bits and extrema ----

// The numbers of a scalar to combine the bits of integers with. Whole ones lose the bits beyond the element, as in C:
// `~1` is 254 for bytes, and 2^64 has all bits, as it comes of `~0ull`. All others are converted as everywhere.
Mat withLowestBits(const Mat& scalar, int depth, double* values) {
    const int n = static_cast<int>(scalar.total());
    getConvertFunc(scalar.depth(), KX_64F)(scalar.data, 0, nullptr, 0, reinterpret_cast<uchar*>(values), 0, n, 1,
                                           nullptr);
    const auto [min, max] = integerRange[depth];
    const uint64 lowest = static_cast<uint64>(int64(min)), most = static_cast<uint64>(int64(max) - min);
    bool changed = false;
    for (double* v = values; v < values + n; v++) {
        if ((min <= *v && *v <= max) || *v != std::rint(*v) || *v < -0x1p63 || *v > 0x1p64) continue;
        const uint64 bits = *v < 0 ? static_cast<uint64>(static_cast<int64>(*v)) : saturate_cast<uint64>(*v);
        *v = min + static_cast<double>((bits - lowest) & most);
        changed = true;
    }
    return changed ? Mat(scalar.size(), KX_64F, values) : scalar;
}

// These don't change the type. The kernel is that of the depth, or for bits the one and only.
void binary_op(InputArray _src1, InputArray _src2, OutputArray _dst, InputArray _mask, const BinaryFunc* table,
               bool bitwise) {
    if (_mask.kind() == _InputArray::NO_ARRAY && runDirectly(_src1, _src2, _dst, table, bitwise, nullptr)) return;

    Mat src1 = _src1.getMat(), src2 = _src2.getMat();
    Mat mask = takeOptional(_mask);
    const int kind1 = _src1.kind(), kind2 = _src2.kind();
    const bool arrays = areArrays(src1, kind1, src2, kind2);
    if (!arrays) {
        if (isScalar(src1, kind1, src2, kind2))
            std::swap(src1, src2);
        else
            KX_Require(isScalar(src2, kind2, src1, kind1), Error::UnmatchedSizes,
                       "The operation is neither 'array op array' (where arrays have the same size and type), nor "
                       "'array op scalar', nor 'scalar op array'");
    }
    KX_Check(mask.empty() || ((mask.type() == KX_8U || mask.type() == KX_8S) && mask.size == src1.size),
             "(mtype == KX_8U || mtype == KX_8S) && _mask.sameSize(*psrc1)");
    const int type = src1.type(), width = bitwise ? KX_ELEM_SIZE(type) : KX_MAT_CN(type);
    const BinaryFunc func = table[bitwise ? 0 : KX_MAT_DEPTH(type)];
    KX_Assert(func != 0);

    const Mat dst = createMasked(_dst, src1, type, mask, {&src1, &src2});
    double values[KX_CN_MAX];
    if (bitwise && !arrays && src1.depth() <= KX_32S) src2 = withLowestBits(src2, src1.depth(), values);
    run({func, nullptr, type, type, width, !arrays}, src1, src2, dst, mask);
}

void bitwise_op(InputArray src1, InputArray src2, OutputArray dst, InputArray mask, BinaryFunc kernel) {
    binary_op(src1, src2, dst, mask, &kernel, true);
}

}  // namespace

void add(InputArray src1, InputArray src2, OutputArray dst, InputArray mask, int dtype) {
    arithm_op(src1, src2, dst, mask, dtype, addKernelTable);
}

void subtract(InputArray src1, InputArray src2, OutputArray dst, InputArray mask, int dtype) {
    arithm_op(src1, src2, dst, mask, dtype, subKernelTable);
}

void absdiff(InputArray src1, InputArray src2, OutputArray dst) {
    arithm_op(src1, src2, dst, noArray(), -1, absdiffKernelTable);
}

void multiply(InputArray src1, InputArray src2, OutputArray dst, double scale, int dtype) {
    arithm_op(src1, src2, dst, noArray(), dtype, mulKernelTable, &scale);
}

void divide(InputArray src1, InputArray src2, OutputArray dst, double scale, int dtype) {
    arithm_op(src1, src2, dst, noArray(), dtype, divKernelTable, &scale);
}

void divide(double scale, InputArray src2, OutputArray dst, int dtype) {
    arithm_op(src2, src2, dst, noArray(), dtype, recipKernelTable, &scale);
}

void addWeighted(InputArray src1, double alpha, InputArray src2, double beta, double gamma, OutputArray dst,
                 int dtype) {
    double weights[] = {alpha, beta, gamma};
    arithm_op(src1, src2, dst, noArray(), dtype, addWeightedKernelTable, weights);
}

void min(InputArray src1, InputArray src2, OutputArray dst) {
    binary_op(src1, src2, dst, noArray(), minKernelTable.kernels, false);
}
void min(const Mat& src1, const Mat& src2, Mat& dst) { min(_InputArray(src1), src2, dst); }
void min(const UMat& src1, const UMat& src2, UMat& dst) { min(_InputArray(src1), src2, dst); }

void max(InputArray src1, InputArray src2, OutputArray dst) {
    binary_op(src1, src2, dst, noArray(), maxKernelTable.kernels, false);
}
void max(const Mat& src1, const Mat& src2, Mat& dst) { max(_InputArray(src1), src2, dst); }
void max(const UMat& src1, const UMat& src2, UMat& dst) { max(_InputArray(src1), src2, dst); }

void bitwise_and(InputArray src1, InputArray src2, OutputArray dst, InputArray mask) {
    bitwise_op(src1, src2, dst, mask, hal::and8u);
}
void bitwise_or(InputArray src1, InputArray src2, OutputArray dst, InputArray mask) {
    bitwise_op(src1, src2, dst, mask, hal::or8u);
}
void bitwise_xor(InputArray src1, InputArray src2, OutputArray dst, InputArray mask) {
    bitwise_op(src1, src2, dst, mask, hal::xor8u);
}
void bitwise_not(InputArray src, OutputArray dst, InputArray mask) { bitwise_op(src, src, dst, mask, hal::not8u); }

void compare(InputArray _src1, InputArray _src2, OutputArray _dst, int op) {
    KX_Check(CMP_EQ <= op && op <= CMP_NE,
             "op == CMP_LT || op == CMP_LE || op == CMP_EQ || op == CMP_NE || op == CMP_GE || op == CMP_GT");
    if (runDirectly(_src1, _src2, _dst, cmpKernelTable.kernels, false, &op, KX_8U)) return;

    const bool besideNumber = _src1.kind() == _InputArray::MATX_VALUE || _src2.kind() == _InputArray::MATX_VALUE;
    KX_Check(besideNumber || _src1.empty() == _src2.empty(), "_src1.empty() == _src2.empty()");
    if (_src1.empty() && !besideNumber) return _dst.release();
    Mat src1 = _src1.getMat(), src2 = _src2.getMat();
    const int kind1 = _src1.kind(), kind2 = _src2.kind(), type = src1.type();
    const bool arrays = areArrays(src1, kind1, src2, kind2);
    if (!arrays) {
        const bool isScalar1 = isScalar(src1, kind1, src2, kind2);
        const bool isScalar2 = isScalar(src2, kind2, src1, kind1);
        if (isScalar1 && !isScalar2) {
            static constexpr int mirrored[] = {CMP_EQ, CMP_LT, CMP_LE, CMP_GT, CMP_GE, CMP_NE};
            return compare(_src2, _src1, _dst, mirrored[op]);
        }
        KX_Require(isScalar1 != isScalar2, Error::UnmatchedSizes,
                   "The operation is neither 'array op array' (where arrays have the same size and the same type), nor "
                   "'array op scalar', nor 'scalar op array'");
    }
    const BinaryFunc func = cmpKernelTable[src1.depth()];
    KX_Assert(func != 0);

    Mat value = arrays ? src2 : Mat(1, 1, src2.depth(), src2.data);  // the first number of a scalar counts
    const int cn = src1.channels(), dtype = KX_8UC(cn);
    const Mat dst = createOutput(_dst, src1, dtype, {&src1, &value});
    int whole;
    if (!arrays && src1.depth() <= KX_32S) {
        // The number becomes an integer of the array's type, unless all elements compare alike.
        double v;
        getConvertFunc(value.depth(), KX_64F)(value.data, 0, nullptr, 0, reinterpret_cast<uchar*>(&v), 0, 1, 1,
                                              nullptr);
        const auto [min, max] = integerRange[src1.depth()];
        const auto fill = [&dst](bool holds) { dst.reshape(1) = Scalar(holds ? 255 : 0); };
        const auto isOneOf = [op](auto... codes) { return ((op == codes) || ...); };
        if (v < min) return fill(isOneOf(CMP_GT, CMP_GE, CMP_NE));
        if (v > max) return fill(isOneOf(CMP_LT, CMP_LE, CMP_NE));
        whole = kxRound(v);
        if (whole != v) {
            if (v != v || isOneOf(CMP_EQ, CMP_NE)) return fill(op == CMP_NE);
            whole = isOneOf(CMP_LT, CMP_GE) ? kxCeil(v) : kxFloor(v);
        }
        value = Mat(1, 1, KX_32S, &whole);
    }
    run({func, &op, type, dtype, cn, !arrays}, src1, value, dst, Mat());
}

}  // namespace kx
