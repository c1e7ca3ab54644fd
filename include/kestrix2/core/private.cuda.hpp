// The one answer of everything that would need a CUDA back end.
#pragma once

#include "kestrix2/core/error.hpp"

namespace kx::cuda {

[[noreturn]] inline void throw_no_cuda() {
    KX_Error(Error::GpuNotSupported, "The library is compiled without CUDA support");
}

}  // namespace kx::cuda
