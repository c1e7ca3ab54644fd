// Tables of kernels, made from one template: an entry for each type of number or each size of an element.
//
//     constexpr auto kernels = byDepth([]<class T> { return addRow<T>; });
//     kernels[KX_16S](...)
#pragma once

#include <array>
#include <climits>
#include <tuple>
#include <utility>

#include "kestrix2/core/float16.hpp"

namespace kx {

// What the depths stand for, in the order of their codes.
using DepthTypes = std::tuple<uchar, schar, ushort, short, int, float, double, float16_t>;
template <int depth>
using DepthType = std::tuple_element_t<depth, DepthTypes>;
template <class T, int depth = 0>
constexpr int depthOf() {
    if constexpr (std::is_same_v<T, DepthType<depth>>)
        return depth;
    else
        return depthOf<T, depth + 1>();
}

// The smallest and the largest value of the integer depths.
constexpr int integerRange[][2] = {
    {0, UCHAR_MAX}, {SCHAR_MIN, SCHAR_MAX}, {0, USHRT_MAX}, {SHRT_MIN, SHRT_MAX}, {INT_MIN, INT_MAX}};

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

// The same for these types, or these pairs of source and destination, alone. All others have null.
template <class... T, class Pick>
constexpr auto byTypes(Pick pick) {
    std::array<std::common_type_t<decltype(pick.template operator()<T>())...>, KX_DEPTH_MAX> table{};
    ((table[depthOf<T>()] = pick.template operator()<T>()), ...);
    return table;
}
template <class S, class D>
struct From {
    template <class Pick>
    static constexpr auto entry(Pick pick) {
        return pick.template operator()<S, D>();
    }
    static constexpr int source = depthOf<S>(), destination = depthOf<D>();
};
template <class... Pair, class Pick>
constexpr auto byPairs(Pick pick) {
    std::array<std::array<std::common_type_t<decltype(Pair::entry(pick))...>, KX_DEPTH_MAX>, KX_DEPTH_MAX> table{};
    ((table[Pair::destination][Pair::source] = Pair::entry(pick)), ...);
    return table;
}

// For the depths of images, which are all but 8S, 32S and 16F.
template <class Pick>
constexpr auto byImageDepth(Pick pick) {
    return byTypes<uchar, ushort, short, float, double>(pick);
}

// By the size of an element in bytes, up to 32. Sizes that are not in the list have null.
template <int... Size, class Pick>
constexpr auto byElementSize(Pick pick) {
    std::array<decltype(pick.template operator()<1>()), 33> table{};
    ((table[Size] = pick.template operator()<Size>()), ...);
    return table;
}

// Where a loop stands in the middle of a function, a call does instead of a table: f.operator()<T>() for the type that
// a depth stands for, and f.operator()<channels>() for their number. The last one serves for all that aren't in the
// list.
template <class... T, class F>
void withType(int depth, F f) {
    int left = sizeof...(T);
    (void)((--left == 0 || depth == depthOf<T>() ? (f.template operator()<T>(), true) : false) || ...);
}
template <class F>
void withEveryType(int depth, F f) {
    withType<uchar, schar, ushort, short, int, float, double, float16_t>(depth, f);
}
template <int... Channels, class F>
void withChannels(int cn, F f) {
    int left = sizeof...(Channels);
    (void)((--left == 0 || cn == Channels ? (f.template operator()<Channels>(), true) : false) || ...);
}

}  // namespace kx
