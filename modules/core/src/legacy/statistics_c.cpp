// Statistics for callers from C. An image may select a channel: then the results are of that one.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"

using namespace kx;

namespace {

// All channels of an image, whichever it selects.
Mat allChannels(const KxArr* arr, const char* function = __builtin_FUNCTION()) { return operand(arr, 1, function); }

// What has been found for all channels becomes that of the selected one. A planar image has shown only this one.
void select(const KxArr* arr, const Mat& m, const char* self, std::initializer_list<Scalar*> results) {
    const int coi = selectedChannel(arr);
    if (!coi) return;
    KX_AssertIn(self, 0 < coi && coi <= 4);
    for (Scalar* s : results) *s = Scalar((*s)[indexOfChannel(coi, m)]);
}

// The selected channel if there are several.
Mat oneChannel(const KxArr* arr, const char* function = __builtin_FUNCTION()) {
    Mat m = allChannels(arr, function);
    if (m.channels() > 1) {
        Mat channel;
        extractImageCOI(arr, channel);
        return channel;
    }
    return m;
}

}  // namespace

KxScalar kxSum(const KxArr* arr) {
    const Mat m = allChannels(arr);
    Scalar result = sum(m);
    select(arr, m, __func__, {&result});
    return toC(result);
}

KxScalar kxAvg(const KxArr* arr, const KxArr* mask) {
    const Mat m = allChannels(arr);
    Scalar result = mean(m, operand(mask));
    select(arr, m, __func__, {&result});
    return toC(result);
}

void kxAvgSdv(const KxArr* arr, KxScalar* meanResult, KxScalar* stdDev, const KxArr* maskarr) {
    const Mat mask = operand(maskarr), m = allChannels(arr);
    Scalar average, deviation;
    meanStdDev(m, average, deviation, mask);
    select(arr, m, __func__, {&average, &deviation});
    if (meanResult) *meanResult = toC(average);
    if (stdDev) *stdDev = toC(deviation);
}

int kxCountNonZero(const KxArr* arr) { return countNonZero(oneChannel(arr)); }

void kxMinMaxLoc(const KxArr* arr, double* minVal, double* maxVal, KxPoint* minLoc, KxPoint* maxLoc,
                 const KxArr* mask) {
    const Mat m = oneChannel(arr);
    Point low, high;
    minMaxLoc(m, minVal, maxVal, minLoc ? &low : nullptr, maxLoc ? &high : nullptr, operand(mask));
    if (minLoc) *minLoc = {low.x, low.y};
    if (maxLoc) *maxLoc = {high.x, high.y};
}

double kxNorm(const KxArr* arr1, const KxArr* arr2, int normType, const KxArr* maskarr) {
    if (!arr1) std::swap(arr1, arr2);
    const auto measured = [self = __func__](const KxArr* arr) {
        return selectedChannel(arr) ? oneChannel(arr, self) : allChannels(arr, self);
    };
    const Mat a = measured(arr1), mask = operand(maskarr);
    return arr2 ? norm(a, measured(arr2), normType, mask) : norm(a, normType, mask);
}
