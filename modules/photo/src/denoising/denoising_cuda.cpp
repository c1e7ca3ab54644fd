// Denoising on devices that this library does not use.
#include "kestrix2/core/private.cuda.hpp"
#include "kestrix2/photo/cuda.hpp"

namespace kx::cuda {

void nonLocalMeans(InputArray, OutputArray, float, int, int, int, Stream&) { throw_no_cuda(); }
void fastNlMeansDenoising(InputArray, OutputArray, float, int, int, Stream&) { throw_no_cuda(); }
void fastNlMeansDenoisingColored(InputArray, OutputArray, float, float, int, int, Stream&) { throw_no_cuda(); }

}  // namespace kx::cuda
