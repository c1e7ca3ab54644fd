// Arrays as text: `std::cout << m`, or piece by piece in one of six styles.
#pragma once

#include <iosfwd>

#include "kestrix2/core/mat.hpp"

namespace kx {

// The text of one array, handed out in pieces. It keeps the elements alive.
class KX_API Formatted {
public:
    virtual const char* next() = 0;  // null when the text is complete; valid until the next call
    virtual void reset() = 0;        // back to the first piece
    virtual ~Formatted() = default;
};

class KX_API Formatter {
public:
    enum FormatType {
        FORMAT_DEFAULT = 0,
        FORMAT_MATLAB = 1,
        FORMAT_CSV = 2,
        FORMAT_PYTHON = 3,
        FORMAT_NUMPY = 4,
        FORMAT_C = 5
    };

    virtual ~Formatter() = default;
    virtual Ptr<Formatted> format(const Mat& m) const = 0;

    // Significant digits of floating-point values; a negative number of them prints in hexadecimal, without loss.
    virtual void set16fPrecision(int p = 4) = 0;
    virtual void set32fPrecision(int p = 8) = 0;
    virtual void set64fPrecision(int p = 16) = 0;
    virtual void setMultiline(bool ml = true) = 0;

    static Ptr<Formatter> get(FormatType type = FORMAT_DEFAULT);
};

KX_API std::ostream& operator<<(std::ostream& out, const Ptr<Formatted>& text);
KX_API std::ostream& operator<<(std::ostream& out, const Mat& m);

// Points, sizes, rectangles, vectors and other values of several numbers print as a row. For a std::vector `v` write
// `std::cout << Mat(v)`, which prints a column.
template <class T, class = std::enable_if_t<(DataType<T>::channels > 1)>>
std::ostream& operator<<(std::ostream& out, const T& v) {
    return out << Mat(1, DataType<T>::channels, DataType<T>::depth, const_cast<T*>(&v));
}
template <class T, int m, int n>
std::ostream& operator<<(std::ostream& out, const Matx<T, m, n>& v) {
    return out << Mat(v, false);
}

// The array in the given style, for `<<`.
inline Ptr<Formatted> format(const Mat& m, Formatter::FormatType type) { return Formatter::get(type)->format(m); }

}  // namespace kx
