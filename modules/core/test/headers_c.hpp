// Arrays as callers from C hold them.
#pragma once

#include "kestrix2/core/core_c.h"
#include "test.hpp"

namespace kx::test {

inline KxMat headerOf(const Mat& m) {
    KxMat header;
    return *kxInitMatHeader(&header, m.rows, m.cols, m.type(), m.data, int(m.step[0]));
}

// A C function and its twin, to be held against each other on the same sources.
struct Sources {
    int rows = 4, cols = 5;
    Mat a = noise({rows, cols}, KX_8U), b = noise({rows, cols}, KX_8U, 2), mask = noise({rows, cols}, KX_8U, 3) & 1;
    Mat x = Mat::ones(rows, cols, KX_32F) * 3, y = Mat::ones(rows, cols, KX_32F) * 4;
};

struct Twins {
    int type;  // of the result
    const char* name;
    void (*inC)(const Sources&, KxArr* dst);
    void (*twin)(const Sources&, Mat& dst);
};

// TWINS(KX_8U, kxNot(&a, dst), bitwise_not(m.a, dst))
#define TWINS(type, c, twin)                                                                          \
    {                                                                                                 \
        type, #c,                                                                                     \
            [](const Sources& m, KxArr* dst) {                                                        \
                [[maybe_unused]] KxMat a = headerOf(m.a), b = headerOf(m.b), mask = headerOf(m.mask); \
                [[maybe_unused]] KxMat x = headerOf(m.x), y = headerOf(m.y);                          \
                c;                                                                                    \
            },                                                                                        \
            []([[maybe_unused]] const Sources& m, Mat& dst) { twin; }                                 \
    }

}  // namespace kx::test
