// Everything public of the core module.
#pragma once

#include "kestrix2/core/defs.h"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/saturate.hpp"
