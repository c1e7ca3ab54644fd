// Everything public of the core module, by subject. The C interface is apart: core_c.h, and legacy.hpp for its arrays.
#pragma once

#if __cplusplus < 201703L
#error "Kestrix needs C++17: compile with -std=c++17 or later"
#endif

// Arrays, the small values they hold, and how functions take them
#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/format.hpp"
#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/matx.hpp"
#include "kestrix2/core/proxies.hpp"
#include "kestrix2/core/sparse.hpp"
#include "kestrix2/core/types.hpp"
#include "kestrix2/core/umat.hpp"

// Operations on whole arrays
#include "kestrix2/core/operations.hpp"

// The same on raw buffers
#include "kestrix2/core/hal/arithm.hpp"
#include "kestrix2/core/hal/channels.hpp"
#include "kestrix2/core/hal/convert.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/hal/norm.hpp"
#include "kestrix2/core/hal/transforms.hpp"

// Numbers
#include "kestrix2/core/defs.h"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/softfloat.hpp"

// Errors, memory, threads, files and the machine
#include "kestrix2/core/utility.hpp"

// Algorithms, and storages of what they keep
#include "kestrix2/core/algorithm.hpp"
#include "kestrix2/core/persistence.hpp"

// Interfaces of devices that this library does not use
#include "kestrix2/core/cuda.hpp"
#include "kestrix2/core/ocl.hpp"
#include "kestrix2/core/ocl_allocator.hpp"
#include "kestrix2/core/ocl_text.hpp"
