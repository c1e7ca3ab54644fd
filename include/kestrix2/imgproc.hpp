// Everything public of the image processing module, by subject. Images are arrays of the core module.
#pragma once

#include "kestrix2/core.hpp"

// From image to image
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/morphology.hpp"

// What an image tells, and its regions
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/imgproc/histogram.hpp"
#include "kestrix2/imgproc/measurement.hpp"
#include "kestrix2/imgproc/regions.hpp"

// Drawing into images
#include "kestrix2/imgproc/drawing.hpp"

// Filters of your own
#include "kestrix2/imgproc/filter.hpp"

// The same on raw buffers
#include "kestrix2/imgproc/hal/color.hpp"
#include "kestrix2/imgproc/hal/drawing.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"
#include "kestrix2/imgproc/hal/geometry.hpp"
#include "kestrix2/imgproc/hal/measurement.hpp"
