// Declared, but not built yet.
#include "kestrix2/core/linear_algebra.hpp"

namespace kx {

double Mat::dot(InputArray) const { KX_Error(Error::NotImplemented, ""); }

}  // namespace kx
