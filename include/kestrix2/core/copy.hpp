// Copies that change the place of elements, never their value: borders, mirror images, turns, tiles.
//
// Plain and masked copies are members of the array: `Mat::copyTo`, `Mat::setTo`.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// `Mat::copyTo` for any kind of array.
KX_API void copyTo(InputArray src, OutputArray dst, InputArray mask = noArray());

// What lies outside an array: a constant, or the array continued. For the row abcd:
enum BorderTypes {
    BORDER_CONSTANT = 0,     // iiii|abcd|iiii
    BORDER_REPLICATE = 1,    // aaaa|abcd|dddd
    BORDER_REFLECT = 2,      // dcba|abcd|dcba
    BORDER_WRAP = 3,         // abcd|abcd|abcd
    BORDER_REFLECT_101 = 4,  // bdcb|abcd|cbab
    BORDER_TRANSPARENT = 5,  // left as it is, in functions that write into an existing array
    BORDER_DEFAULT = BORDER_REFLECT_101,
    BORDER_ISOLATED = 16  // flag: a view ends at its own edge, although its parent has more elements
};

// The index of the element, among `len`, that stands at coordinate p; -1 for a constant border.
KX_API int borderInterpolate(int p, int len, int borderType);

// The array with a border around it. A view without the flag BORDER_ISOLATED takes what its parent has there first.
// With the flag `dst` may hold `src` in its middle already; only the border is written then.
KX_API void copyMakeBorder(InputArray src, OutputArray dst, int top, int bottom, int left, int right, int borderType,
                           const Scalar& value = Scalar());

// Reverses the order of the rows (flipCode 0), of the columns (positive), or of both (negative).
KX_API void flip(InputArray src, OutputArray dst, int flipCode);

enum RotateCodes { ROTATE_CLOCKWISE = 0, ROTATE_HALF_TURN = 1, ROTATE_COUNTERCLOCKWISE = 2 };
KX_API void rotate(InputArray src, OutputArray dst, int rotateCode);  // another code does nothing

// ny times the array down, nx times across. Not in place; the second form shares the elements of `src` if both are 1.
KX_API void repeat(InputArray src, int ny, int nx, OutputArray dst);
KX_API Mat repeat(const Mat& src, int ny, int nx);

// Writes `value` as one element of `type`, of at most 4 channels, and repeats it up to `unroll_to` channel values. The
// numbers are rounded and saturated as everywhere.
KX_API void scalarToRawData(const Scalar& value, void* buffer, int type, int unroll_to = 0);

}  // namespace kx
