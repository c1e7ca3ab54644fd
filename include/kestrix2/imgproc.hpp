// Everything public of the image processing module, by subject. Images are arrays of the core module.
#pragma once

#include "kestrix2/core.hpp"

// From image to image
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/morphology.hpp"

// Filters of your own
#include "kestrix2/imgproc/filter.hpp"

// The same on raw buffers
#include "kestrix2/imgproc/hal/color.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"
#include "kestrix2/imgproc/hal/geometry.hpp"
