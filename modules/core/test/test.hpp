// What the tests of all modules share.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "kestrix2/core.hpp"

namespace kx::test {

// Whether `f` raises this error; the message says what it did instead.
template <class F>
testing::AssertionResult raises(int code, const std::string& text, F f) {
    const ErrorHandler previous =
        redirectError([](int, const char*, const char*, const char*, int, void*) { return 0; });
    testing::AssertionResult result = testing::AssertionFailure() << "no error was raised";
    try {
        f();
    } catch (const Exception& e) {
        result = e.code == code && e.description == text
                     ? testing::AssertionSuccess()
                     : testing::AssertionFailure() << "raised (" << e.code << ") " << e.description;
    }
    redirectError(previous);
    return result;
}

// An array of random bytes, the same ones for the same seed.
inline Mat noise(const std::vector<int>& sizes, int type, unsigned seed = 1) {
    Mat m(sizes, type);
    std::mt19937 random(seed);
    for (uchar *p = m.data, *end = p + m.total() * m.elemSize(); p != end; p++) *p = static_cast<uchar>(random() >> 9);
    return m;
}

// The view that leaves out the first and the last index of every dimension.
inline Mat inner(const Mat& m) {
    std::vector<Range> ranges;
    for (int i = 0; i < m.dims; i++) ranges.emplace_back(1, m.size[i] - 1);
    return m(ranges);
}

// The i-th element in row-major order.
inline uchar* element(const Mat& m, size_t i) {
    MatConstIterator it(&m);
    it.seek(static_cast<ptrdiff_t>(i));
    return const_cast<uchar*>(*it);
}

// Whether two arrays hold the same elements, byte for byte.
inline bool same(const Mat& a, const Mat& b) {
    if (a.type() != b.type() || a.size != b.size) return false;
    for (size_t i = 0; i < a.total(); i++)
        if (std::memcmp(element(a, i), element(b, i), a.elemSize()) != 0) return false;
    return true;
}

}  // namespace kx::test

// EXPECT_ERROR(-215, "m.dims <= 2", trace(m));
#define EXPECT_ERROR(code, text, ...) EXPECT_TRUE(::kx::test::raises(code, text, [&] { __VA_ARGS__; }))
