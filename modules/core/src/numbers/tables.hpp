// Tables of kernels, made from one template: an entry for each type of number or each size of an element.
//
//     constexpr auto kernels = byDepth([]<class T> { return addRow<T>; });
//     kernels[KX_16S](...)
#pragma once

#include <array>
#include <tuple>
#include <utility>

#include "kestrix2/core/float16.hpp"

namespace kx {

// What the depths stand for, in the order of their codes.
using DepthTypes = std::tuple<uchar, schar, ushort, short, int, float, double, float16_t>;
template <int depth>
using DepthType = std::tuple_element_t<depth, DepthTypes>;

namespace detail {

template <class Pick, int... Depth>
constexpr auto byDepth(Pick pick, std::integer_sequence<int, Depth...>) {
    using Entry = decltype(pick.template operator()<uchar>());
    return std::array<Entry, KX_DEPTH_MAX>{pick.template operator()<DepthType<Depth>>()...};
}

}  // namespace detail

// By depth, null for half-precision numbers; and with an entry for these too.
template <class Pick>
constexpr auto byDepth(Pick pick) {
    return detail::byDepth(pick, std::make_integer_sequence<int, KX_16F>());
}
template <class Pick>
constexpr auto byEveryDepth(Pick pick) {
    return detail::byDepth(pick, std::make_integer_sequence<int, KX_DEPTH_MAX>());
}

// [destination depth][source depth], from pick.operator()<Source, Destination>().
template <class Pick>
constexpr auto byDepths(Pick pick) {
    return byEveryDepth(
        [=]<class D> { return byEveryDepth([=]<class S> { return pick.template operator()<S, D>(); }); });
}

// By the size of an element in bytes, up to 32. Sizes that are not in the list have null.
template <int... Size, class Pick>
constexpr auto byElementSize(Pick pick) {
    std::array<decltype(pick.template operator()<1>()), 33> table{};
    ((table[Size] = pick.template operator()<Size>()), ...);
    return table;
}

}  // namespace kx
