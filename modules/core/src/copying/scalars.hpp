// Scalar operands of element-wise operations.
//
// Kernels always read two arrays. A scalar is therefore converted once and repeated over a block, a run of elements
// that stays in the cache. The length of a block is more than a matter of speed: some kernels round by a value's place
// in its row, and a block is such a row.
#pragma once

#include <algorithm>

#include "core/src/copying/kernels.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// N buffers of `bytes` bytes for elements of any type: on the stack, unless an element has many channels.
template <int N>
class Scratch {
public:
    explicit Scratch(size_t bytes) : room_((bytes + 15) / 16 * 2), buffer_(N * room_) {}
    uchar* operator[](int i) { return reinterpret_cast<uchar*>(buffer_.data() + i * room_); }

private:
    size_t room_;
    AutoBuffer<double, N * 200> buffer_;
};

// Whether `sc` may stand for a scalar beside an array of type `atype`: one number for all channels or one a channel.
// The kinds are those of `sc` and of the array.
KX_API bool checkScalar(InputArray sc, int atype, int sckind, int akind);
bool checkScalar(const Mat& sc, int atype, int sckind, int akind);

// Fills `scbuf` with `blocksize` elements of type `buftype`, each the converted scalar. One element is written even for
// a block of none.
KX_API void convertAndUnrollScalar(const Mat& sc, int buftype, uchar* scbuf, size_t blocksize);

}  // namespace kx
