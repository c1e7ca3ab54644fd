// Numbering the connected regions of an image.
//
// Pixels become bits, and bits become runs, which are joined to the runs above that they touch. The first run of a
// region gives it its number. With connectivity 8 two rows may count as one: what is set in either makes a run, since
// neighbouring columns touch however their pixels lie. That halves the runs, and numbers the regions by their first
// block of two rows and columns instead of their first pixel.
#include <bit>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/regions.hpp"

namespace kx {

namespace {

struct Run {
    int begin, end;
};

// A bit for every pixel that is not 0. A word of zeros before and after each row lets windows reach over its ends.
class Bits {
public:
    explicit Bits(const Mat& image) : words_(image.cols / 64 + 3), bits_(words_ * image.rows) {
        using namespace simd;
        if (image.empty()) return;
        const int whole = image.cols / 64;
        for (int y = 0; y < image.rows; y++) {
            const uchar* const p = image.ptr(y);
            uint64_t* const to = row(y);
            const auto pack = [](const uchar* v) {
                const u8x32 zero = {};
                return ~(bits(load<u8x32>(v) == zero) | uint64_t(bits(load<u8x32>(v + 32) == zero)) << 32);
            };
            for (int i = 0; i < whole; i++) to[i] = pack(p + ptrdiff_t(i) * 64);
            uchar rest[64] = {};
            std::copy(p + ptrdiff_t(whole) * 64, p + image.cols, rest);
            to[whole] = pack(rest);
        }
    }

    // The word after the last pixel's is there too.
    uint64_t* row(int y) { return &bits_[y * words_ + 1]; }
    const uint64_t* row(int y) const { return &bits_[y * words_ + 1]; }
    int words() const { return static_cast<int>(words_) - 2; }

    // At least 57 columns from x >= -1 on, the first one lowest.
    static uint64_t window(const uint64_t* row, int x) {
        uint64_t w;
        std::memcpy(&w, reinterpret_cast<const uchar*>(row) + (x >> 3), 8);
        return w >> (x & 7);
    }

private:
    size_t words_;
    LargeVector<uint64_t> bits_;
};

// Writes the runs of what is set in one of two rows, and returns their end. There must be room for `words` x 64 places.
Run* findRuns(const uint64_t* a, const uint64_t* b, int words, Run* runs) {
    int* edge = &runs->begin;
    uint64_t last = 0;
    for (int i = 0; i < words; i++) {
        const uint64_t w = a[i] | b[i];
        uint64_t edges = w ^ (w << 1 | last >> 63);
        last = w;
        int* const next = edge + std::popcount(edges);
        const auto write = [&] {
            *edge++ = i * 64 + std::countr_zero(edges);
            edges &= edges - 1;
        };
        for (int k = 0; k < 6; k++) write();  // mostly enough, and without a branch
        while (edges) write();
        edge = next;
    }
    return reinterpret_cast<Run*>(edge);
}

// Whether a pixel of `upper` in the row `above` touches one of `lower` in the row `below`, by a corner at least.
bool touch(const uint64_t* above, Run upper, const uint64_t* below, Run lower) {
    const int end = std::min(upper.end, lower.end + 1);
    for (int x = std::max(upper.begin, lower.begin - 1); x < end; x += 48) {
        const int n = std::min(48, end - x);
        uint64_t b = Bits::window(below, x - 1);  // columns x - 1 to x + n, as far as they belong to `lower`
        const int skipped = lower.begin - (x - 1), kept = std::min(lower.end - (x - 1), n + 2);
        if (skipped > 0) b = b >> skipped << skipped;
        b &= (uint64_t(1) << kept) - 1;
        const uint64_t a = Bits::window(above, x) & ((uint64_t(1) << n) - 1);
        if (a & (b | b >> 1 | b >> 2)) return true;
    }
    return false;
}

struct Regions {
    Regions(const Mat& image, int connectivity, int height_) : bits(image), height(height_) {
        const int bands = (image.rows + height - 1) / height, words = bits.words();
        const size_t most = size_t(words) * 32 + 8;
        firstOfBand.reserve(size_t(bands) + 1);
        firstOfBand.push_back(0);
        for (int band = 0; band < bands; band++) {
            const size_t first = firstOfBand.back();
            if (runs.size() < first + most) runs.resize(2 * runs.size() + most);
            const int y = band * height, last = std::min(y + height, image.rows) - 1;
            const size_t end = findRuns(bits.row(y), bits.row(last), words, &runs[first]) - runs.data();
            firstOfBand.push_back(end);
            KX_Require(end <= INT_MAX, Error::NoMemory, "");
            for (size_t i = first; i < end; i++) label.push_back(static_cast<int>(i));
            if (band == 0) continue;
            const uint64_t *const above = bits.row(y - 1), *const below = bits.row(y);
            const int reach = connectivity == 8;
            for (size_t i = firstOfBand[band - 1], k = first; i < first && k < end;) {
                const Run upper = runs[i], lower = runs[k];
                if (upper.begin < lower.end + reach && lower.begin < upper.end + reach)
                    if (height == 1 || touch(above, upper, below, lower))
                        join(static_cast<int>(i), static_cast<int>(k));
                const bool upperFirst = upper.end <= lower.end;
                i += upperFirst;
                k += !upperFirst;
            }
        }
        for (int i = 0; i < static_cast<int>(label.size()); i++) label[i] = label[i] == i ? count++ : label[label[i]];
    }

    int root(int i) {
        while (label[i] != i) i = label[i] = label[label[i]];
        return i;
    }
    void join(int i, int k) {
        i = root(i);
        k = root(k);
        label[std::max(i, k)] = std::min(i, k);
    }

    Bits bits;
    int height;                       // rows a band
    LargeVector<Run> runs;            // of all bands, in order; there may be more room than runs
    std::vector<size_t> firstOfBand;  // and the end of the last
    LargeVector<int> label;           // of each run; before all are known, an earlier run of the region or itself
    int count = 1;
};

template <class T>
void writeLabels(const Mat& image, const Regions& regions, Mat& labels) {
    using namespace simd;
    using V = simd::Vec<T>;
    constexpr int lanes = V::lanes;
    const int width = image.cols;
    const Run* const runs = regions.runs.data();
    const int* const labelOf = regions.label.data();
    if (image.empty()) return;
    for (int y = 0; y < image.rows; y++) {
        const uchar* const src = image.ptr(y);
        T* const dst = labels.ptr<T>(y);
        std::fill_n(dst, width, T(0));
        const size_t band = y / regions.height, end = regions.firstOfBand[band + 1];
        for (size_t i = regions.firstOfBand[band]; i < end; i++) {
            const Run run = runs[i];
            const T label = static_cast<T>(labelOf[i]);
            int x = run.begin;
            // What these write behind the run, the next run puts right.
            const V value = splat<V>(label);
            for (; x < run.end && x <= width - lanes; x += lanes)
                store(dst + x, select(loadAs<V>(src + x) == V{}, V{}, value));
            for (; x < run.end; x++) dst[x] = src[x] ? label : T(0);
        }
    }
}

// Gathers what a row of the statistics tells, and the centroid.
struct Measures {
    void add(int y, Run run) {
        const uint64_t n = run.end - run.begin;
        left = std::min(left, run.begin);
        right = std::max(right, run.end - 1);
        top = std::min(top, y);
        bottom = std::max(bottom, y);
        area += n;
        sumX += n * (uint64_t(run.begin) + run.end - 1) / 2;
        sumY += n * y;
    }

    int left = INT_MAX, top = INT_MAX, right = INT_MIN, bottom = INT_MIN;
    uint64_t area = 0, sumX = 0, sumY = 0;
};

// Either result may be absent.
void measure(const Regions& regions, int rows, int cols, Mat& stats, Mat& centroids) {
    LargeVector<Measures> measures(regions.count);
    std::vector<Run> runs(size_t(regions.bits.words()) * 32 + 8);
    for (int y = 0; y < rows && cols > 0; y++) {
        const uint64_t* const bits = regions.bits.row(y);
        const Run* const end = findRuns(bits, bits, regions.bits.words(), runs.data());
        size_t i = regions.firstOfBand[y / regions.height];
        int free = 0;  // where the background goes on
        for (const Run* run = runs.data(); run != end; run++) {
            while (regions.runs[i].end <= run->begin) i++;
            measures[regions.label[i]].add(y, *run);
            if (free < run->begin) measures[0].add(y, {free, run->begin});
            free = run->end;
        }
        if (free < cols) measures[0].add(y, {free, cols});
    }

    const auto length = [](int first, int last) { return static_cast<int>(unsigned(last) - unsigned(first) + 1); };
    for (int i = 0; i < stats.rows; i++) {
        const Measures& e = measures[i];
        int* const s = stats.ptr<int>(i);
        s[CC_LEFT] = e.left;
        s[CC_TOP] = e.top;
        s[CC_WIDTH] = length(e.left, e.right);  // 2 for a background without pixels
        s[CC_HEIGHT] = length(e.top, e.bottom);
        s[CC_AREA] = saturate_cast<int>(e.area);
    }
    for (int i = 0; i < centroids.rows; i++) {
        const Measures& e = measures[i];
        double* const c = centroids.ptr<double>(i);
        c[0] = double(e.sumX) / double(e.area);
        c[1] = double(e.sumY) / double(e.area);
    }
}

int numberRegions(const char* function, InputArray _image, OutputArray _labels, int connectivity, int labelsType,
                  int ccltype, OutputArray _stats, OutputArray _centroids) {
    constexpr const char* inner = "connectedComponents_sub1";
    Mat image = _image.getMat();
    KX_RequireIn(function, labelsType == KX_16U || labelsType == KX_32S, Error::UnsupportedFormat,
                 "the type of labels must be 16u or 32s");
    KX_CheckIn(inner, image.channels() == 1, "L.channels() == 1 && I.channels() == 1");
    KX_AssertIn(inner, connectivity == 8 || connectivity == 4);
    KX_AssertIn(inner, ccltype == CCL_GRANA || ccltype == CCL_WU || ccltype == CCL_DEFAULT);
    KX_CheckIn(inner, image.depth() == KX_8U || image.depth() == KX_8S, "iDepth == KX_8U || iDepth == KX_8S");
    KX_CheckIn(inner, image.dims <= 2, "I.dims <= 2");

    const Regions regions(image, connectivity, connectivity == 8 && ccltype != CCL_WU ? 2 : 1);
    KX_RequireIn(function, labelsType == KX_32S || regions.count <= 65536, Error::UnsupportedFormat,
                 "there are more regions than 16-bit labels");
    const auto create = [&](OutputArray out, int cols, int type) {
        return out.needed() ? createOutput(out, regions.count, cols, type, {&image}) : Mat();
    };
    Mat labels = createOutput(_labels, image.rows, image.cols, labelsType, {&image});
    Mat stats = create(_stats, 5, KX_32S), centroids = create(_centroids, 2, KX_64F);
    (labelsType == KX_32S ? writeLabels<int> : writeLabels<ushort>)(image, regions, labels);
    if (_stats.needed() || _centroids.needed()) measure(regions, image.rows, image.cols, stats, centroids);
    return regions.count;
}

}  // namespace

int connectedComponents(InputArray image, OutputArray labels, int connectivity, int labelsType, int ccltype) {
    return numberRegions("connectedComponents", image, labels, connectivity, labelsType, ccltype, noArray(), noArray());
}

int connectedComponents(InputArray image, OutputArray labels, int connectivity, int labelsType) {
    return connectedComponents(image, labels, connectivity, labelsType, CCL_DEFAULT);
}

int connectedComponentsWithStats(InputArray image, OutputArray labels, OutputArray stats, OutputArray centroids,
                                 int connectivity, int labelsType, int ccltype) {
    return numberRegions("connectedComponentsWithStats", image, labels, connectivity, labelsType, ccltype, stats,
                         centroids);
}

int connectedComponentsWithStats(InputArray image, OutputArray labels, OutputArray stats, OutputArray centroids,
                                 int connectivity, int labelsType) {
    return connectedComponentsWithStats(image, labels, stats, centroids, connectivity, labelsType, CCL_DEFAULT);
}

}  // namespace kx
