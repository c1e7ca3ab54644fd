// Denoising on CUDA devices, which this library does not have: every function raises error -216.
#pragma once

#include "kestrix2/core/cuda.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx::cuda {

KX_API void nonLocalMeans(InputArray src, OutputArray dst, float h, int searchWindow, int blockSize, int borderMode,
                          Stream& stream);
KX_API void fastNlMeansDenoising(InputArray src, OutputArray dst, float h, int searchWindow, int blockSize,
                                 Stream& stream);
KX_API void fastNlMeansDenoisingColored(InputArray src, OutputArray dst, float hLuminance, float hColor,
                                        int searchWindow, int blockSize, Stream& stream);

}  // namespace kx::cuda
