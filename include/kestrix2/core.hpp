// Everything public of the core module.
#pragma once

#include "kestrix2/core/defs.h"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/types.hpp"
#include "kestrix2/core/matx.hpp"
#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/umat.hpp"
#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/proxies.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/format.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/rng.hpp"
#include "kestrix2/core/softfloat.hpp"
