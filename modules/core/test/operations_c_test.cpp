// The operations for callers from C: each gives what its twin gives, in the caller's own array.
#include "headers_c.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Both hold the same four numbers, value for the calls from C and scalar for their twins. Change
// them together, or every pair that uses them will differ.
const KxScalar value = {{3, 4, 5, 6}};
const Scalar scalar(3, 4, 5, 6);

// The first entry of a row is the type of the destination that the test allocates. A function for
// C has no argument for the type of its result and takes it from that array, so the twin must name
// it where it could choose another: kxAdd into KX_16S stands beside add with KX_16S as its last
// argument. In the row of kxInRange the mask merely serves as one more array, the lower bound.
const Twins twins[] = {
    TWINS(KX_8U, kxNot(&a, dst), bitwise_not(m.a, dst)),
    TWINS(KX_8U, kxAnd(&a, &b, dst, &mask), bitwise_and(m.a, m.b, dst, m.mask)),
    TWINS(KX_8U, kxAndS(&a, value, dst, &mask), bitwise_and(m.a, scalar, dst, m.mask)),
    TWINS(KX_8U, kxOr(&a, &b, dst, &mask), bitwise_or(m.a, m.b, dst, m.mask)),
    TWINS(KX_8U, kxOrS(&a, value, dst, nullptr), bitwise_or(m.a, scalar, dst)),
    TWINS(KX_8U, kxXor(&a, &b, dst, nullptr), bitwise_xor(m.a, m.b, dst)),
    TWINS(KX_8U, kxXorS(&a, value, dst, nullptr), bitwise_xor(m.a, scalar, dst)),
    TWINS(KX_16S, kxAdd(&a, &b, dst, nullptr), add(m.a, m.b, dst, noArray(), KX_16S)),
    TWINS(KX_16S, kxSub(&a, &b, dst, &mask), subtract(m.a, m.b, dst, m.mask, KX_16S)),
    TWINS(KX_16S, kxAddS(&a, value, dst, nullptr), add(m.a, scalar, dst, noArray(), KX_16S)),
    TWINS(KX_16S, kxSubRS(&a, value, dst, nullptr), subtract(scalar, m.a, dst, noArray(), KX_16S)),
    TWINS(KX_32F, kxMul(&a, &b, dst, 0.5), multiply(m.a, m.b, dst, 0.5, KX_32F)),
    TWINS(KX_32F, kxDiv(&a, &b, dst, 2), divide(m.a, m.b, dst, 2, KX_32F)),
    TWINS(KX_32F, kxDiv(nullptr, &b, dst, 2), divide(2, m.b, dst, KX_32F)),
    TWINS(KX_8U, kxAddWeighted(&a, 0.5, &b, 0.25, 3, dst), addWeighted(m.a, 0.5, m.b, 0.25, 3, dst)),
    TWINS(KX_8U, kxAbsDiff(&a, &b, dst), absdiff(m.a, m.b, dst)),
    TWINS(KX_8U, kxAbsDiffS(&a, value, dst), absdiff(m.a, scalar, dst)),
    TWINS(KX_8U, kxMin(&a, &b, dst), min(m.a, m.b, dst)),
    TWINS(KX_8U, kxMinS(&a, 99, dst), min(m.a, 99, dst)),
    TWINS(KX_8U, kxMax(&a, &b, dst), max(m.a, m.b, dst)),
    TWINS(KX_8U, kxMaxS(&a, 99, dst), max(m.a, 99, dst)),
    TWINS(KX_8U, kxCmp(&a, &b, dst, 1), compare(m.a, m.b, dst, CMP_GT)),
    TWINS(KX_8U, kxCmpS(&a, 99, dst, 3), compare(m.a, 99, dst, CMP_LT)),
    TWINS(KX_8U, kxInRange(&a, &mask, &b, dst), inRange(m.a, m.mask, m.b, dst)),
    TWINS(KX_8U, kxInRangeS(&a, value, value, dst), inRange(m.a, scalar, scalar, dst)),
    TWINS(KX_32F, kxCartToPolar(&x, &y, dst, nullptr, 0), magnitude(m.x, m.y, dst)),
    TWINS(KX_32F, kxCartToPolar(&x, &y, nullptr, dst, 1), phase(m.x, m.y, dst, true)),
    TWINS(KX_32F, kxPolarToCart(&x, &y, nullptr, dst, 1), Mat cosines; polarToCart(m.x, m.y, cosines, dst, true)),
    TWINS(KX_32F, kxExp(&x, dst), exp(m.x, dst)),
    TWINS(KX_32F, kxLog(&x, dst), log(m.x, dst)),
    TWINS(KX_32F, kxPow(&x, dst, 0.5), pow(m.x, 0.5, dst)),
    TWINS(KX_8U, kxCopy(&a, dst, &mask), m.a.copyTo(dst, m.mask)),
    TWINS(KX_8U, kxSet(dst, value, nullptr), dst = scalar),
    TWINS(KX_8U, kxSetZero(dst), dst = Scalar()),
    TWINS(KX_8U, kxFlip(&a, dst, 1), flip(m.a, dst, 1)),
    TWINS(KX_32F, kxConvertScale(&a, dst, 2, 1), m.a.convertTo(dst, KX_32F, 2, 1)),
    TWINS(KX_8U, kxConvertScaleAbs(&x, dst, -2, 1), convertScaleAbs(m.x, dst, -2, 1)),
    TWINS(KX_32F, kxNormalize(&a, dst, 0, 1, NORM_MINMAX, nullptr), normalize(m.a, dst, 0, 1, NORM_MINMAX, KX_32F)),
    TWINS(KX_32F, kxSetIdentity(dst, value), setIdentity(dst, scalar)),
    TWINS(KX_32F, kxSort(&x, dst, nullptr, 0), sort(m.x, dst, 0)),
};

}  // namespace

TEST(OperationsFromC, GiveWhatTheirTwinsGive) {
    const Sources sources;
    // The refusals provoked below are expected, so a silent handler takes the place of the current
    // one, which is kept to be put back after the loop. The exceptions are still thrown.
    const ErrorHandler loud = redirectError([](int, const char*, const char*, const char*, int, void*) { return 0; });
    for (const Twins& pair : twins) {
        // dst is a view of 4 rows and 5 columns inside a frame of 6 by 7, so its rows don't follow
        // each other directly in memory. The clone starts with the same ones, which matters for
        // calls with a mask: elements that the mask leaves out must still be equal afterwards.
        Mat frame(6, 7, pair.type, Scalar(1)), dst = frame(Rect(1, 1, 5, 4)), expected = dst.clone();
        // The headers share the memory of the frame, so what a C function writes through header
        // can be read from dst. small has 3 rows and 2 columns, which fits none of the sources.
        KxMat header = headerOf(dst), small = headerOf(frame(Rect(0, 0, 2, 3)));
        pair.inC(sources, &header);
        pair.twin(sources, expected);
        EXPECT_TRUE(same(dst, expected)) << pair.name;
        // The functions that only set values have no source whose size could disagree, so any
        // destination suits them. Their twins also keep the size of expected, 4 by 5, which could
        // never equal the single cell used further down.
        if (std::string(pair.name).find("kxSet") == 0) continue;
        EXPECT_THROW(pair.inC(sources, &small), Exception) << pair.name;

        // A first source of one element may pass as a scalar. The result then has the size of the second one.
        Sources one;
        one.a = one.a(Rect(0, 0, 1, 1)).clone();
        one.mask = Mat();
        // The only room offered is one element. If a of one element is taken as a scalar, the
        // result grows to the size of b and can't fit here, so the C function has to refuse.
        Mat cell(1, 1, pair.type);
        KxMat place = headerOf(cell);
        // Either outcome is allowed, but not a mixture: a refusal ends in the empty handler, while
        // a call that was accepted must have a twin whose result is one element too.
        try {
            pair.inC(one, &place);
            pair.twin(one, expected);
            EXPECT_EQ(expected.size(), cell.size()) << pair.name;
        } catch (const Exception&) {
        }
    }
    redirectError(loud);
}

TEST(OperationsFromC, ChannelsAndSelectedOnes) {
    const Mat m = noise({6, 5}, KX_8UC3);
    // It starts as zeros because one channel is never written below and has to be found unchanged.
    Mat planes[3], merged = Mat::zeros(6, 5, KX_8UC3);
    split(m, planes);
    Mat one(6, 5, KX_8U);
    KxMat src = headerOf(m), dst = headerOf(one), all = headerOf(merged), first = headerOf(planes[0]);
    // A null destination skips its channel, so only the second one is extracted, into one.
    kxSplit(&src, nullptr, &dst, nullptr, nullptr);
    EXPECT_TRUE(same(one, planes[1]));
    // dst still holds the second plane from the split and now goes to the third channel. The
    // second is null and keeps its zeros, which is why expected has planes[1] * 0 in the middle.
    kxMerge(&first, nullptr, &dst, nullptr, &all);
    const Mat expected[] = {planes[0], planes[1] * 0, planes[1]};
    Mat both;
    merge(expected, 3, both);
    EXPECT_TRUE(same(merged, both));
    KxArr *from[] = {&src}, *to[] = {&dst};
    // Source channel 2 goes to destination channel 0. Channels count from zero here, unlike the
    // selected channel of the image below.
    const int pair[] = {2, 0};
    kxMixChannels(from, 1, to, 1, pair, 1);
    EXPECT_TRUE(same(one, planes[2]));

    ZebImage image = kxZebImage(m);
    // The selected channel counts from one, so 2 means planes[1]. Then come x, y, width and
    // height: 1, 1, 3, 4 is the same rectangle as in chosen. The image only points to roi, which
    // must live as long as the image is used.
    ZebROI roi = {2, 1, 1, 3, 4};
    image.roi = &roi;
    const Mat chosen = planes[1](Rect(1, 1, 3, 4)).clone();
    // With a channel selected, its result stands in the first element, not in the second.
    EXPECT_EQ(kxSum(&image).val[0], sum(chosen)[0]);
    EXPECT_EQ(kxAvg(&image, nullptr).val[0], mean(chosen)[0]);
    KxScalar average, deviation;
    Scalar expectedAverage, expectedDeviation;
    kxAvgSdv(&image, &average, &deviation, nullptr);
    meanStdDev(chosen, expectedAverage, expectedDeviation);
    EXPECT_EQ(average.val[0], expectedAverage[0]);
    EXPECT_EQ(deviation.val[0], expectedDeviation[0]);
    EXPECT_EQ(kxCountNonZero(&image), countNonZero(chosen));
    EXPECT_EQ(kxNorm(&image, nullptr, NORM_L1, nullptr), norm(chosen, NORM_L1));
    double low = 0, expectedLow = 0;
    KxPoint place;
    Point expectedPlace;
    // Results that aren't wanted are null. The place is counted from the corner of the selected
    // rectangle, not of the whole image, since it has to equal the place found in chosen.
    kxMinMaxLoc(&image, &low, nullptr, &place, nullptr, nullptr);
    minMaxLoc(chosen, &expectedLow, nullptr, &expectedPlace);
    EXPECT_EQ(low, expectedLow);
    EXPECT_EQ(Point(place.x, place.y), expectedPlace);
    Mat copy(4, 3, KX_8U);
    KxMat copied = headerOf(copy);
    kxCopy(&image, &copied, nullptr);
    EXPECT_TRUE(same(copy, chosen));
    const Mat bright = chosen > 99;
    KxMat mask = headerOf(bright);
    copy = Scalar(5);
    // This writes into the selected channel, and only where bright is set; the next copy reads it
    // back. A 120 comes back as 5 and an 80 as itself. chosen is a clone of a separate plane, so
    // it still has the old values to compare with.
    kxCopy(&copied, &image, &mask);
    kxCopy(&image, &copied, nullptr);
    EXPECT_TRUE(same(copy, chosen.clone().setTo(5, bright)));
}

TEST(OperationsFromC, Matrices) {
    Mat_<double> A = {{4, 1, 0}, {1, 3, 1}, {0, 1, 2}}, b = {{1}, {2}, {3}}, x(3, 1), inverse(3, 3), w(1, 3), u(3, 3),
                 v(3, 3);
    // Each header refers to the memory of its matrix. The matrices therefore need their final
    // sizes beforehand, and the checks read the results directly from x, inverse, w, u and v.
    KxMat a = headerOf(A), rhs = headerOf(b), solution = headerOf(x), other = headerOf(inverse), values = headerOf(w);
    KxMat left = headerOf(u), right = headerOf(v);
    EXPECT_EQ(kxSolve(&a, &rhs, &solution, 0), 1);
    EXPECT_LE(norm(A * x, b), 1e-14);
    kxInvert(&a, &other, 0);
    EXPECT_LE(norm(A * inverse, Mat::eye(3, 3, KX_64F)), 1e-14);
    EXPECT_DOUBLE_EQ(kxDet(&a), determinant(A));
    // The flags tell how the factors are stored, so kxSVBkSb must get the same ones as kxSVD.
    for (int flags : {0, 2, 4, 6}) {
        kxSVD(&a, &values, &left, &right, flags);
        // Solving twice shows that the back substitution leaves the factors as they were. x is
        // cleared first, so that an earlier solution can't pass for a new one.
        for (int time = 0; time < 2; time++) {
            x = Scalar();
            kxSVBkSb(&values, &left, &right, &rhs, &solution, flags);
            EXPECT_LE(norm(A * x, b), 1e-13) << flags;
        }
    }
    // u and w are reused for the eigenvectors and eigenvalues. The vectors are the rows of u,
    // hence the transposition in the check.
    kxEigenVV(&a, &left, &values);
    EXPECT_LE(norm(A * u.t(), u.t() * Mat::diag(w.t())), 1e-13);
    Mat_<int> range(1, 4);
    KxMat r = headerOf(range);
    // The end is excluded, so four elements from 0 to 2 are 0.5 apart: 0, 0.5, 1 and 1.5. Halves
    // round to the even neighbour, which gives 0, 0, 1, 2.
    kxRange(&r, 0, 2);
    EXPECT_TRUE(same(range, Mat_<int>{{0, 0, 1, 2}}));
    Mat_<double> total(1, 3);
    KxMat t = headerOf(total);
    // With -1 the direction follows from the shapes: one row of three takes the sums of the
    // columns, 4+1+0, 1+3+1 and 0+1+2.
    kxReduce(&a, &t, -1, KX_REDUCE_SUM);
    EXPECT_TRUE(same(total, Mat_<double>{{5, 5, 3}}));
    KxMat wrong = headerOf(A.row(0));
    EXPECT_ERROR(-215, "rows == mat->cols", kxDet(&wrong));

    // Arrays whose elements were never created are refused.
    const std::unique_ptr<KxMat, DefaultDeleter<KxMat>> bare(kxCreateMatHeader(3, 3, KX_64F));
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxCopy(bare.get(), &a, nullptr));
    Mat channel;
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", extractImageCOI(bare.get(), channel, 0));
    EXPECT_ERROR(-215, "The destination has no data", insertImageCOI(A, bare.get(), 0));
    for (int type : {NORM_L1, NORM_L2})
        EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxNorm(&a, bare.get(), type, nullptr));
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxSum(bare.get()));
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxAvg(&a, bare.get()));
    // Reducing along dimension 1 leaves a single column, so a destination of 3 by 3 is refused.
    EXPECT_ERROR(-201, "The output array size is incorrect", kxReduce(&a, &a, 1, 0));
}

// Functions whose results have other shapes than their sources, or a state of their own.
TEST(OperationsFromC, OfOtherShapes) {
    const auto numbers = [](int rows, int cols) { return Mat_<double>(rows, cols, 0.); };
    Mat_<double> u = {{1, 2, 3}}, v = {{4, 5, 7}}, product = numbers(1, 3), cubic = {{1, -6, 11, -6}},
                 square = {{2, -3, 1}};
    Mat_<double> roots = numbers(1, 3);
    Mat complexRoots(2, 1, KX_64FC2), expected;
    KxMat hu = headerOf(u), hv = headerOf(v), hp = headerOf(product), hc = headerOf(cubic), hs = headerOf(square);
    KxMat hr = headerOf(roots), hz = headerOf(complexRoots);
    kxCrossProduct(&hu, &hv, &hp);
    EXPECT_TRUE(same(product, u.cross(v)));
    EXPECT_EQ(kxSolveCubic(&hc, &hr), solveCubic(cubic, expected));
    // roots is a row, while solveCubic chose the layout of the empty expected itself; reshape
    // makes that one row as well.
    EXPECT_TRUE(same(roots, expected.reshape(0, 1)));
    kxSolvePoly(&hs, &hz, 300);
    solvePoly(square, expected);
    EXPECT_TRUE(same(complexRoots, expected));

    const Mat bytes = noise({9, 9}, KX_8U), table = noise({1, 256}, KX_16S);
    Mat replaced(9, 9, KX_16S), random(9, 9, KX_32F), drawn = random.clone(), shuffled = bytes.clone(),
                                                      other = bytes.clone();
    KxMat hb = headerOf(bytes), ht = headerOf(table), hl = headerOf(replaced), hn = headerOf(random),
          hf = headerOf(shuffled);
    EXPECT_EQ(kxTrace(&hb).val[0], trace(bytes)[0]);
    kxLUT(&hb, &hl, &ht);
    LUT(bytes, table, expected);
    EXPECT_TRUE(same(replaced, expected));
    // The destinations decide what is done: 18 by 27 holds 9 by 9 bytes twice down and three times
    // across. The 5 by 9 one fits the turned view of 9 rows and 5 columns.
    Mat tiles(18, 27, KX_8U), turned(5, 9, KX_8U);
    const Mat rows = bytes.colRange(2, 7);
    KxMat hTiles = headerOf(tiles), hTurned = headerOf(turned), hRows = headerOf(rows);
    kxRepeat(&hb, &hTiles);
    EXPECT_TRUE(same(tiles, repeat(bytes, 2, 3)));
    kxTranspose(&hRows, &hTurned);
    EXPECT_TRUE(same(turned, rows.t()));
    EXPECT_ERROR(-215, "src.rows == dst.cols && src.cols == dst.rows && src.type() == dst.type()",
                 kxTranspose(&hRows, &hRows));
    for (const int lowerToUpper : {0, 1}) {
        Mat symmetric = bytes.clone();
        expected = bytes.clone();
        KxMat header = headerOf(symmetric);
        kxCompleteSymm(&header, lowerToUpper);
        completeSymm(expected, lowerToUpper != 0);
        EXPECT_TRUE(same(symmetric, expected));
    }

    // The range counts only with flag 1; flag 2 keeps quiet.
    EXPECT_EQ(kxCheckArr(&hu, 1 | 2, 1, 3), 0);
    // The upper bound is excluded: the 3 in u fails against 3 above and passes against 4 here.
    EXPECT_EQ(kxCheckArr(&hu, 1 | 2, 1, 4), 1);
    EXPECT_EQ(kxCheckArr(&hu, 0, 1, 3), 1);
    // Without flag 2 the same failure is an error. Its message gives the column before the row.
    EXPECT_ERROR(-211, "the value at (2, 0)=[3] is out of range [1.000000, 3.000000)", kxCheckArr(&hu, 1, 1, 3));

    // The caller keeps the generator as a bare number, which each call advances. Both sides start
    // at 7 and must draw in the same order, the normal numbers first and then the shuffle.
    uint64 state = 7;
    RNG rng(7);
    kxRandArr(&state, &hn, 1, {{3, 3, 3, 3}}, {{2, 2, 2, 2}});
    rng.fill(drawn, RNG::NORMAL, 3, 2);
    EXPECT_TRUE(same(random, drawn));
    kxRandShuffle(&hf, &state, 1);
    randShuffle(other, 1, &rng);
    EXPECT_TRUE(same(shuffled, other));
    // A static without a value starts at zero, and that state must give the numbers of RNG(0).
    static uint64 unseeded;
    rng = RNG(0);
    kxRandArr(&unseeded, &hn, 1, {{3, 3, 3, 3}}, {{2, 2, 2, 2}});
    rng.fill(drawn, RNG::NORMAL, 3, 2);
    EXPECT_TRUE(same(random, drawn));

    const Mat samples = Mat_<float>{{0}, {1}, {10}, {11}, {2}, {12}};
    Mat labels(6, 1, KX_32S), centers(2, 1, KX_32F);
    KxMat hm = headerOf(samples), hi = headerOf(labels), ho = headerOf(centers);
    double compactness = 0;
    kxKMeans2(&hm, 2, &hi, {3, 10, 0.01}, 3, &state, 0, &ho, &compactness);
    // The groups are 0, 1, 2 and 10, 11, 12 with centers 1 and 11. Each adds squared distances of
    // 1, 0 and 1, in total 4.
    EXPECT_EQ(compactness, 4);
    // Which group comes first depends on the random start, so the centers are checked by their sum
    // and then through the label of each sample.
    EXPECT_EQ(centers.at<float>(0) + centers.at<float>(1), 12);
    for (int i = 0; i < 6; i++) EXPECT_EQ(centers.at<float>(labels.at<int>(i)), samples.at<float>(i) < 5 ? 1 : 11);
}
