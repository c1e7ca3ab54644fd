// Arrays as callers from C hold them.
#pragma once

#include "kestrix2/core/core_c.h"
#include "test.hpp"

namespace kx::test {

inline KxMat headerOf(const Mat& m) {
    KxMat header;
    return *kxInitMatHeader(&header, m.rows, m.cols, m.type(), m.data, int(m.step[0]));
}

}  // namespace kx::test
