// DataType<T>: how a C++ type is stored in an array: its depth, its channels and its type code.
#pragma once

#include "kestrix2/core/types.hpp"

namespace kx {

namespace detail {

template <class Channel, int Depth, int Channels>
struct ElementOf {
    using channel_type = Channel;
    static constexpr int depth = Depth;
    static constexpr int channels = Channels;
    static constexpr int type = KX_MAKETYPE(Depth, Channels);
};

}  // namespace detail

// Specialise for an own structure of equal channels: `template <> struct DataType<Rgb> : DataTypeOf<uchar, 3> {};`
template <class T>
struct DataType;

// clang-format off
template <> struct DataType<uchar> : detail::ElementOf<uchar, KX_8U, 1> {};
template <> struct DataType<bool> : detail::ElementOf<uchar, KX_8U, 1> {};
template <> struct DataType<schar> : detail::ElementOf<schar, KX_8S, 1> {};
template <> struct DataType<char> : detail::ElementOf<schar, KX_8S, 1> {};
template <> struct DataType<ushort> : detail::ElementOf<ushort, KX_16U, 1> {};
template <> struct DataType<short> : detail::ElementOf<short, KX_16S, 1> {};
template <> struct DataType<int> : detail::ElementOf<int, KX_32S, 1> {};
template <> struct DataType<float> : detail::ElementOf<float, KX_32F, 1> {};
template <> struct DataType<double> : detail::ElementOf<double, KX_64F, 1> {};
template <> struct DataType<float16_t> : detail::ElementOf<float16_t, KX_16F, 1> {};

// Several values of one type; empty for a type that arrays don't hold, and for more channels than they have.
template <class T, int Channels, class = void>
struct DataTypeOf {};
template <class T, int Channels>
struct DataTypeOf<T, Channels, std::enable_if_t<(DataType<T>::channels * Channels <= KX_CN_MAX)>>
    : detail::ElementOf<typename DataType<T>::channel_type, DataType<T>::depth, DataType<T>::channels * Channels> {};

template <class T> struct DataType<Complex<T>> : DataTypeOf<T, 2> {};
template <class T> struct DataType<Point_<T>> : DataTypeOf<T, 2> {};
template <class T> struct DataType<Point3_<T>> : DataTypeOf<T, 3> {};
template <class T> struct DataType<Size_<T>> : DataTypeOf<T, 2> {};
template <class T> struct DataType<Rect_<T>> : DataTypeOf<T, 4> {};
template <> struct DataType<Range> : DataTypeOf<int, 2> {};
template <> struct DataType<RotatedRect> : DataTypeOf<float, 5> {};
// clang-format on

}  // namespace kx
