// Up to 256 bytes, 16 in a row, have a sum of 16 bits. Every row is summed directly, 32 neighbouring results at a time;
// from row to row these sums enter and leave the sums of the rectangles.
//
// Of wider rectangles, the row that enters less the one that leaves is what changes. A prefix sum over these
// differences gives the change of every rectangle by one subtraction, whatever the width.
#include "imgproc/src/filters/byte_means.hpp"

#include <bit>

#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/filters/box_sums.hpp"
#include "imgproc/src/filters/source_rows.hpp"

namespace kx {

using namespace simd;

namespace {

constexpr int kPiece = 64;    // results that are worked on together
constexpr int kMostFew = 16;  // pixels in a row that are summed directly

// ---- Small rectangles ----

// The mean as FixedMean finds it, within 16 bits: the sum and the offset, times the multiplier, shifted by 16 and more.
struct ShortMean {
    explicit ShortMean(int count) : shift(std::bit_width(uint32_t(count - 1)) - 1) {
        const double inverse = double(uint32_t(65536) << shift) / count;
        const bool down = inverse - std::floor(inverse) < 0.5;
        multiplier = static_cast<uint16_t>(static_cast<int>(inverse) + !down);
        offset = static_cast<uint16_t>(count / 2 + (down && count > 2));
    }

    int shift;
    uint16_t multiplier, offset;
};

// The sums of the bytes from every even and from every odd one on. Neighbours are added in pairs: all but the outermost
// belong to both sums.
template <int Width>
KX_SIMD_INLINE void sumBytes(const uchar* src, u16x16& even, u16x16& odd) {
    const auto pairs = [=](u16x16 sums, int i) KX_INLINED { return addPairs(sums, load<u8x32>(src + i)); };
    const auto first = [=](int i) KX_INLINED { return load<u16x16>(src + i) & splat<u16x16>(255); };
    const auto second = [=](int i) KX_INLINED { return load<u16x16>(src + i) >> 8; };
    if constexpr (Width == 1) {
        even = first(0);
        odd = second(0);
    } else {
        constexpr int last = Width / 2 * 2, isOdd = Width % 2;
        u16x16 inner = {};
        unrolled<Width / 2 - 1>([&](auto i) KX_INLINED { inner = pairs(inner, 2 * i + 2); });
        even = pairs(inner, 0);
        if (isOdd) even += first(last);
        odd = inner + second(0);
        odd = isOdd ? pairs(odd, last) : odd + first(last);
    }
}

// The same for pixels of several channels.
KX_SIMD_INLINE void sumPixels(const uchar* src, int width, int cn, u16x16& even, u16x16& odd) {
    even = odd = u16x16();
    for (int i = 0; i < width; i++, src += cn) {
        const u16x16 v = load<u16x16>(src);
        even += v & splat<u16x16>(255);
        odd += v >> 8;
    }
}

struct alignas(64) SumBlock {
    u16x16 even[2], odd[2];  // of two times 32 bytes
};

// Rows that are worked on together, while a block of sums stays in registers. `ring` has the sums of single rows, where
// those of the rows that enter take the places of those that leave.
struct Batch {
    static constexpr int size = 8;

    const uchar* src[size];
    SumBlock* ring[size];
    uchar* dst[size];
};

// Width is that of the rectangles, or 0 for several channels. Only whole blocks are written.
template <int Width>
void writeMeans(const Batch& rows, int begin, int end, SumBlock* sums, int ksize, int cn, const ShortMean& mean) {
    const int shift = mean.shift;
    const u16x16 multiplier = splat<u16x16>(mean.multiplier);
    for (int x = begin; x < end; x += kPiece) {
        const int b = x / kPiece;
        u16x16 even[2] = {sums[b].even[0], sums[b].even[1]}, odd[2] = {sums[b].odd[0], sums[b].odd[1]};
        for (int r = 0; r < Batch::size; r++) {
            const uchar* const src = rows.src[r] + x;
            uchar* const dst = rows.dst[r] + x;
            SumBlock& row = rows.ring[r][b];
            unrolled<2>([&](auto k) KX_INLINED {
                u16x16 evenOfRow, oddOfRow;
                if constexpr (Width > 0)
                    sumBytes<Width>(src + 32 * k, evenOfRow, oddOfRow);
                else
                    sumPixels(src + 32 * k, ksize, cn, evenOfRow, oddOfRow);
                even[k] += evenOfRow - row.even[k];
                odd[k] += oddOfRow - row.odd[k];
                row.even[k] = evenOfRow;
                row.odd[k] = oddOfRow;
                const u16x16 a = mulHigh(even[k], multiplier) >> shift, b = mulHigh(odd[k], multiplier) >> shift;
                store(dst + 32 * k, as<u8x32>(a | b << 8));
            });
        }
        sums[b] = {{even[0], even[1]}, {odd[0], odd[1]}};
    }
}

// The same for 3 x 3. Two results share the sum of the rows that both have, and nothing has to leave: `sums` has the
// last two rows. A ninth is 7282 / 65536, exact enough for sums of bytes.
void writeMeansOfNine(const Batch& rows, int begin, int end, SumBlock* sums, int, int, const ShortMean&) {
    const u16x16 ninth = splat<u16x16>(7282), half = splat<u16x16>(4);
    for (int x = begin; x < end; x += 32) {
        u16x16 *const even = sums[x / 32].even, *const odd = sums[x / 32].odd;
        u16x16 even0 = even[0], even1 = even[1], odd0 = odd[0], odd1 = odd[1];
        const auto write = [x, ninth](uchar* dst, u16x16 a, u16x16 b)
                               KX_INLINED { store(dst + x, as<u8x32>(mulHigh(a, ninth) | mulHigh(b, ninth) << 8)); };
        for (int r = 0; r < Batch::size; r += 2) {
            u16x16 even2, odd2, even3, odd3;
            sumBytes<3>(rows.src[r] + x, even2, odd2);
            sumBytes<3>(rows.src[r + 1] + x, even3, odd3);
            const u16x16 bothEven = even1 + even2 + half, bothOdd = odd1 + odd2 + half;
            write(rows.dst[r], even0 + bothEven, odd0 + bothOdd);
            write(rows.dst[r + 1], bothEven + even3, bothOdd + odd3);
            even0 = even2;
            even1 = even3;
            odd0 = odd2;
            odd1 = odd3;
        }
        even[0] = even0;
        even[1] = even1;
        odd[0] = odd0;
        odd[1] = odd1;
    }
}

void meanOfFew(const PaddedRows& rows, Mat& dst, Size ksize, int firstRow) {
    constexpr auto kernels = []<int... Width>(std::integer_sequence<int, Width...>) {
        return std::array{writeMeans<Width>...};
    }
    (std::make_integer_sequence<int, kMostFew + 1>());
    const int cn = dst.channels(), width = dst.cols * cn, whole = width / kPiece * kPiece;
    const int end = dst.rows + ksize.height - 1;
    const bool isNine = ksize == Size(3, 3) && cn == 1;
    const auto kernel = isNine ? writeMeansOfNine : kernels[cn == 1 ? ksize.width : 0];
    const ShortMean mean(ksize.area());
    SourceRows<Batch::size> source(rows, ksize.width * cn + kPiece);

    const size_t blocks = (width + kPiece - 1) / kPiece;
    const u16x16 first = splat<u16x16>(isNine ? 0 : mean.offset);
    std::vector<SumBlock> sums(isNine ? 2 * blocks : blocks, SumBlock{{first, first}, {first, first}});
    std::vector<SumBlock> ring(blocks * ksize.height);
    AutoBuffer<uchar> nowhere((blocks + Batch::size) * kPiece);  // and room for the last block of each row

    int slot = 0;  // of the ring
    for (int y = 0; y < end; y += Batch::size) {
        Batch batch;
        uchar* out[Batch::size];
        for (int r = 0; r < Batch::size; r++) {
            const int row = y + r - ksize.height + 1;
            source.read(r, firstRow + std::min(y + r, end - 1));
            batch.ring[r] = ring.data() + slot * blocks;
            if (++slot == ksize.height) slot = 0;
            out[r] = 0 <= row && row < dst.rows ? dst.ptr(row) : nowhere.data();
        }
        source.forPieces(width, [&](int x, int pieceEnd, const uchar* const(&src)[Batch::size]) {
            std::copy_n(src, Batch::size, batch.src);
            std::copy_n(out, Batch::size, batch.dst);
            kernel(batch, x, std::min(pieceEnd, whole), sums.data(), ksize.width, cn, mean);
            if (pieceEnd <= whole) return;
            for (int r = 0; r < Batch::size; r++) batch.dst[r] = nowhere.data() + (r + 1) * kPiece;
            kernel(batch, whole, pieceEnd, sums.data(), ksize.width, cn, mean);
            for (int r = 0; r < Batch::size; r++) std::memcpy(out[r] + whole, batch.dst[r] + whole, width - whole);
        });
    }
}

// ---- Large rectangles ----

// Lane i becomes lane from(i) of the 8 in its half of v, or 0 where that is negative.
template <class From>
KX_SIMD_INLINE u16x16 inHalves(u16x16 v, From) {
    static constexpr auto order = [] {
        std::array<uint8_t, 32> index{};
        for (int i = 0; i < 32; i++) {
            const int lane = From()(i / 2);
            index[i] = static_cast<uint8_t>(lane < 0 ? 255 : 2 * lane + i % 2);
        }
        return index;
    }();
    return as<u16x16>(shuffleBytes(as<u8x32>(v), load<u8x32>(order.data())));
}

// Adds to every lane all before it of the same channel. `total` is what they had up to this vector.
template <int CN>
KX_SIMD_INLINE u16x16 prefixSum(u16x16 v, u16x16& total) {
    v += inHalves(v, [](int i) { return i % 8 - CN; });
    if constexpr (2 * CN < 8) v += inHalves(v, [](int i) { return i % 8 - 2 * CN; });
    if constexpr (4 * CN < 8) v += inHalves(v, [](int i) { return i % 8 - 4 * CN; });
    v += inHalves(lowHalves(u16x16(), v), [](int i) { return 8 - CN + i % 8 % CN; });
    const u16x16 result = v + total;
    const auto last = [](int i) { return 8 - CN + i % CN; };
    if constexpr (16 % CN == 0)  // the shorter way, where lanes keep their channels
        total += inHalves(highHalves(v, v), last);
    else
        total = inHalves(highHalves(result, result), last);
    return result;
}

template <int CN>
void meanOfMany(const PaddedRows& rows, Mat& dst, Size ksize, int firstRow) {
    const int width = dst.cols * CN, sourceWidth = rows.width() * CN, end = dst.rows + ksize.height - 1;
    const double scale = 1. / ksize.area();
    const bool fixed = ksize.area() <= 256;
    const FixedMean fixedMean(scale);
    SourceRows<2> source(rows, kPiece);
    const std::vector<uchar> zeros(sourceWidth + 32);
    AutoBuffer<uint16_t> prefix(sourceWidth + 96);  // the change of all before an element
    std::fill_n(prefix.data(), prefix.size(), uint16_t());
    AutoBuffer<int> sums(width + 32);  // of the rectangles
    std::fill_n(sums.data(), sums.size(), 0);
    AutoBuffer<uchar> nowhere(width);

    for (int y = 0; y < end; y++) {
        source.read(0, firstRow + y);
        if (y >= ksize.height) source.read(1, firstRow + y - ksize.height);
        u16x16 total = {};
        source.forPieces(sourceWidth, [&](int x, int pieceEnd, const uchar* const(&src)[2]) {
            const uchar* const leaves = y < ksize.height ? zeros.data() : src[1];
            for (; x < pieceEnd; x += 16)
                store(&prefix[CN + x], prefixSum<CN>(loadAs<u16x16>(src[0] + x) - loadAs<u16x16>(leaves + x), total));
        });

        uchar* const out = y < ksize.height - 1 ? nowhere.data() : dst.ptr(y - ksize.height + 1);
        const uint16_t* const ends = &prefix[ksize.width * CN];
        for (int x = 0; x < width; x += 32) {
            s32x8 v[4];
            unrolled<2>([&](auto k) KX_INLINED {
                const s16x16 change = as<s16x16>(load<u16x16>(ends + x + 16 * k) - load<u16x16>(&prefix[x + 16 * k]));
                v[2 * k] = load<s32x8>(&sums[x + 16 * k]) + widenLow(change);
                v[2 * k + 1] = load<s32x8>(&sums[x + 16 * k + 8]) + widenHigh(change);
            });
            unrolled<4>([&](auto k) KX_INLINED {
                store(&sums[x + 8 * k], v[k]);
                if (fixed)
                    v[k] = as<s32x8>(fixedMean(as<u32x8>(v[k])));
                else
                    v[k] = nearestInt(toFloat(v[k]) * splat<f32x8>(static_cast<float>(scale)));
            });
            store(out + x, narrow<u8x32>(v[0], v[1], v[2], v[3]), width - x);
        }
        if (!fixed)  // what is left after blocks of 8 is scaled in double precision
            for (int x = valuesInBlocks(width, 8); x < width; x++) out[x] = saturate_cast<uchar>(sums[x] * scale);
    }
}

bool isSmall(Size ksize) { return ksize.width <= kMostFew && int64(ksize.width) * ksize.height <= 256; }

}  // namespace

bool canMeanBytes(int cn, Size ksize) {
    const int64 area = int64(ksize.width) * ksize.height;
    return area > 1 && (isSmall(ksize) || (cn <= 4 && ksize.width <= 128 && area <= 1 << 23));
}

void meanBytes(const PaddedRows& rows, Mat& dst, Size ksize, Point anchor) {
    const int cn = dst.channels();
    constexpr decltype(&meanOfFew) forMany[] = {meanOfMany<1>, meanOfMany<2>, meanOfMany<3>, meanOfMany<4>};
    (isSmall(ksize) ? meanOfFew : forMany[cn - 1])(rows, dst, ksize, -anchor.y);
}

}  // namespace kx
