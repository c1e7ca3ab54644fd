#include "imgproc/src/filters/fixed_smoothing.hpp"

#include <numeric>

#include "core/src/numbers/simd.hpp"
#include "imgproc/src/filters/source_rows.hpp"

namespace kx {

using namespace simd;

namespace {

constexpr int kBlock = 32;  // elements of a row that are worked on together

// Along a row, two bytes at a time are multiplied and added within 16 bits. Of one channel they are neighbours, and
// serve two results, at the first byte and the next. Of more channels they are those at equal distances from the
// middle.
struct BytePair {
    int first, second;    // where the bytes are, from the first one of the neighbourhood
    uint16_t weights[2];  // for either result: a byte each for the two, at most 128 together
};

std::vector<BytePair> pairBytes(const FixedKernel& kernel, int cn) {
    std::vector<BytePair> pairs;
    const int n = static_cast<int>(kernel.size()), middle = n / 2;
    const auto weight = [&](int i) { return 0 <= i && i < n ? kernel[i] : 0; };
    const auto add = [&](int i, int j, std::array<int, 4> weights) {  // larger ones are shared by several pairs
        while (*std::max_element(weights.begin(), weights.end()) > 0) {
            BytePair pair = {i * cn, j * cn, {}};
            for (int r = 0; r < 2; r++) {
                int &a = weights[2 * r], &b = weights[2 * r + 1];
                const int first = std::min(a, 127), second = std::min({b, 127, 128 - first});
                pair.weights[r] = static_cast<uint16_t>(first | second << 8);
                a -= first;
                b -= second;
            }
            pairs.push_back(pair);
        }
    };
    if (addsNeighbours && cn == 1) {
        for (int i = 0; i < n; i += 2) add(i, i + 1, {weight(i), weight(i + 1), weight(i - 1), weight(i)});
    } else {
        for (int i = 0; i < middle; i++) add(i, n - 1 - i, {weight(i), weight(i), weight(i), weight(i)});
        const int half = weight(middle) / 2, rest = weight(middle) - half;
        add(middle, middle, {half, rest, half, rest});
    }
    return pairs;
}

// Down the columns, the sums of two neighbouring rows lie side by side in a line, less 32768 to fit signed numbers:
// again two products are added at once. Every pair of rows serves two result rows, the second of which begins a row
// later.
struct alignas(64) LineBlock {
    int16_t sums[2 * kBlock];
};

struct RowPair {
    int weights[2];  // for either result row: 16 bits each for the two rows of the line
};

std::vector<RowPair> pairRows(const FixedKernel& kernel) {
    const int n = static_cast<int>(kernel.size());
    const auto weight = [&](int i) { return 0 <= i && i < n ? kernel[i] : 0; };
    std::vector<RowPair> pairs(n / 2 + 1);
    for (int i = 0; i <= n / 2; i++)
        pairs[i] = {{weight(2 * i) | weight(2 * i + 1) << 16, weight(2 * i - 1) | weight(2 * i) << 16}};
    return pairs;
}

// The sums of a block go to the line in the order in which they come about. Of one channel that is first the even, then
// the odd elements.
template <bool OneChannel>
void smoothRows(const uchar* const (&src)[2], LineBlock* line, int width, const std::vector<BytePair>& pairs) {
    for (int x = 0; x < width; x += 2 * kBlock, line += 2) {
        s16x16 low[4], high[4];  // of either row two blocks
        unrolled<4>([&](auto i) { low[i] = high[i] = splat<s16x16>(-32768); });
        for (const BytePair& pair : pairs) {
            const s8x32 first = as<s8x32>(splat<u16x16>(pair.weights[0]));
            const s8x32 second = OneChannel ? as<s8x32>(splat<u16x16>(pair.weights[1])) : first;
            unrolled<4>([&](auto i) KX_INLINED {
                const uchar* const p = src[i % 2] + x + i / 2 * kBlock;
                u8x32 a = load<u8x32>(p + pair.first);
                if (OneChannel) {
                    keep(a);
                    low[i] += mulAddPairs(a, first);
                    high[i] += mulAddPairs(a, second);
                } else {
                    u8x32 b = load<u8x32>(p + pair.second);
                    pairUp(a, b);
                    addProducts(low[i], high[i], a, b, first);
                }
            });
        }
        unrolled<2>([&](auto i) {
            int16_t* const sums = line[i].sums;
            pairUp(low[2 * i], low[2 * i + 1]);
            pairUp(high[2 * i], high[2 * i + 1]);
            store(sums, low[2 * i]);
            store(sums + 16, low[2 * i + 1]);
            store(sums + 32, high[2 * i]);
            store(sums + 48, high[2 * i + 1]);
        });
    }
}

constexpr uint8_t kEvenAndOdd[] = {0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15};

template <bool OneChannel>
void smoothColumns(LineBlock* const* lines, uchar* const (&dst)[2], int width, const std::vector<RowPair>& pairs,
                   int offset) {
    for (int x = 0; x < width; x += kBlock) {
        s32x8 sums[2][4];
        unrolled<8>([&](auto i) KX_INLINED { sums[i / 4][i % 4] = splat<s32x8>(offset); });
        for (size_t k = 0; k < pairs.size(); k++) {
            const int16_t* const line = lines[k][x / kBlock].sums;
            const s16x16 first = as<s16x16>(splat<s32x8>(pairs[k].weights[0]));
            const s16x16 second = as<s16x16>(splat<s32x8>(pairs[k].weights[1]));
            unrolled<2>([&](auto i) KX_INLINED {
                s16x16 a = load<s16x16>(line + 32 * i), b = load<s16x16>(line + 32 * i + 16);
                if (addsNeighbours) {
                    keep(a);
                    keep(b);
                }
                addProducts(sums[0][2 * i], sums[0][2 * i + 1], a, b, first);
                addProducts(sums[1][2 * i], sums[1][2 * i + 1], a, b, second);
            });
        }
        // The first row last: below the last row of the image, both have one place.
        unrolled<2>([&](auto i) KX_INLINED {
            constexpr int r = 1 - i;
            const auto& s = sums[r];
            u8x32 v = narrowHalves<u8x32>(upperHalves(s[0], s[1]), upperHalves(s[2], s[3]));
            if (OneChannel) v = shuffleBytes(v, loadHalves<u8x32>(kEvenAndOdd, kEvenAndOdd));
            store(dst[r] + x, v, width - x);
        });
    }
}

}  // namespace

void smoothFixed(const PaddedRows& rows, Mat& dst, const FixedKernel& kernelX, const FixedKernel& kernelY) {
    const int cn = dst.channels(), width = dst.cols * cn;
    const bool one = addsNeighbours && cn == 1;
    const auto smoothLine = one ? smoothRows<true> : smoothRows<false>;
    const std::vector<BytePair> bytePairs = pairBytes(kernelX, cn);
    const std::vector<RowPair> rowPairs = pairRows(kernelY);
    const int sum = std::accumulate(kernelY.begin(), kernelY.end(), 0);
    const int offset = (sum + 1) * 32768;  // what the lines lack, and a half

    // Blocks are read and written as a whole, whatever the width.
    const size_t blocks = (width + 2 * kBlock - 1) / (2 * kBlock) * 2, lineCount = rowPairs.size();
    AutoBuffer<LineBlock> ring(lineCount * blocks);
    AutoBuffer<LineBlock*> lines(lineCount);
    for (size_t k = 0; k < lineCount; k++) lines[k] = ring.data() + k * blocks;
    SourceRows<2> source(rows, static_cast<int>(kernelX.size()) * cn + 2 * kBlock);

    int next = -(static_cast<int>(kernelY.size()) / 2);
    const int last = dst.rows - 1 - next;
    const auto addLine = [&] {
        for (int r = 0; r < 2; r++) source.read(r, std::min(next++, last));
        std::rotate(lines.data(), lines.data() + 1, lines.data() + lineCount);
        source.forPieces(width, [&](int begin, int end, const uchar* const(&src)[2]) {
            smoothLine({src[0] + begin, src[1] + begin}, lines[lineCount - 1] + begin / kBlock, end - begin, bytePairs);
        });
    };
    for (size_t k = 1; k < lineCount; k++) addLine();
    for (int y = 0; y < dst.rows; y += 2) {
        addLine();
        uchar* const out[] = {dst.ptr(y), dst.ptr(std::min(y + 1, dst.rows - 1))};
        (one ? smoothColumns<true> : smoothColumns<false>)(lines.data(), out, width, rowPairs, offset);
    }
}

}  // namespace kx
