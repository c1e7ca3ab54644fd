// Taking arrays apart into their channels, and putting channels together.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"

namespace kx {

// One array a channel. `mv` points to as many headers as `src` has channels.
KX_API void split(const Mat& src, Mat* mv);
KX_API void split(InputArray m, OutputArrayOfArrays mv);

// One array of all the channels of `n` arrays of the same size and depth, in their order; 512 at the most.
KX_API void merge(const Mat* mv, size_t n, OutputArray dst);
KX_API void merge(InputArrayOfArrays mv, OutputArray dst);

// Copies single channels. `fromTo` holds pairs of channel numbers, which run on through all arrays of a side; a
// negative `from` gives zeros. The destinations must exist. They keep the channels that no pair names, and may be the
// sources: every pair reads what was there before the call.
KX_API void mixChannels(const Mat* src, size_t nsrcs, Mat* dst, size_t ndsts, const int* fromTo, size_t npairs);
KX_API void mixChannels(InputArrayOfArrays src, InputOutputArrayOfArrays dst, const int* fromTo, size_t npairs);
KX_API void mixChannels(InputArrayOfArrays src, InputOutputArrayOfArrays dst, const std::vector<int>& fromTo);

// Channel `coi`, counted from 0, as an array of its own; and an array into channel `coi` of an existing one.
KX_API void extractChannel(InputArray src, OutputArray dst, int coi);
KX_API void insertChannel(InputArray src, InputOutputArray dst, int coi);

}  // namespace kx
