// Element-wise arithmetic on whole arrays.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

enum CmpTypes { CMP_EQ = 0, CMP_GT = 1, CMP_GE = 2, CMP_LT = 3, CMP_LE = 4, CMP_NE = 5 };

}  // namespace kx
