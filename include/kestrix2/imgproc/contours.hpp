// Measures of contours and other sets of points: lengths, areas, what encloses or fits them.
//
// Points are 32S or 32F, in a vector or in an array with a row or two channels for each. Without any, `boundingRect` is
// empty, and the others raise an error.
//
// Nothing here finds outlines. The points of a region, as `findNonZero` lists them, serve `boundingRect` and
// `minEnclosingCircle`, those of its rim (without what `erode` leaves) `fitEllipse`; `arcLength` and `contourArea` need
// them in order.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

KX_API double arcLength(InputArray curve, bool closed);

// Of the polygon through the points; with `oriented` it is negative when they run counter-clockwise on the screen.
KX_API double contourArea(InputArray contour, bool oriented = false);

// The smallest upright rectangle around the points, or around all that is not 0 in an image of 8U.
KX_API Rect boundingRect(InputArray array);

// The smallest circle around all points, with a radius up to 0.0001 larger so that it holds them all.
KX_API void minEnclosingCircle(InputArray points, Point2f& center, float& radius);

// The ellipse that fits 5 or more points best, as the rectangle around it: by least squares, by the approximate mean
// square of the distances, or with a result that is always an ellipse. A straight line gets a rectangle without width.
// A quarter of an outline in whole pixels hardly tells the size, least of all the last way.
KX_API RotatedRect fitEllipse(InputArray points);
KX_API RotatedRect fitEllipseAMS(InputArray points);
KX_API RotatedRect fitEllipseDirect(InputArray points);

}  // namespace kx
