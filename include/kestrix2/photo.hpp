// Everything public of the photography module, by subject.
#pragma once

#include "kestrix2/core.hpp"

// Noise removed, from one image or from a sequence
#include "kestrix2/photo/denoising.hpp"

// Several exposures of one scene made into one image
#include "kestrix2/photo/exposures.hpp"

// Parts of images replaced, blended in or recolored; images made to look drawn or painted
#include "kestrix2/photo/retouching.hpp"

// The engines behind them
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"
#include "kestrix2/photo/hal/exposures.hpp"

// Interfaces of devices that this library does not use
#include "kestrix2/photo/cuda.hpp"
