// Arrays as text.
#include <clocale>
#include <sstream>

#include "test.hpp"

namespace kx {
namespace {

std::string text(const Mat& m, Formatter::FormatType type = Formatter::FORMAT_DEFAULT) {
    std::ostringstream out;
    out << format(m, type);
    return out.str();
}

TEST(Formatter, PrintsEveryStyle) {
    // reshape(2) reads the four columns as two columns of two channels.
    const Mat m = Mat_<uchar>{{1, 2}, {3, 4}}, pairs = Mat_<uchar>{{1, 2, 3, 4}, {5, 6, 7, 8}}.reshape(2);
    EXPECT_EQ(text(m), "[  1,   2;\n   3,   4]");
    EXPECT_EQ(text(m, Formatter::FORMAT_C), "{  1,   2,\n   3,   4}");
    EXPECT_EQ(text(m, Formatter::FORMAT_PYTHON), "[[  1,   2],\n [  3,   4]]");
    // A single column does without the inner brackets, while channels add a level of them.
    EXPECT_EQ(text(m.col(0), Formatter::FORMAT_PYTHON), "[  1,\n   3]");
    EXPECT_EQ(text(pairs.row(0), Formatter::FORMAT_PYTHON), "[[[  1,   2], [  3,   4]]]");
    EXPECT_EQ(text(m, Formatter::FORMAT_NUMPY), "array([[  1,   2],\n       [  3,   4]], dtype='uint8')");
    EXPECT_EQ(text(m, Formatter::FORMAT_CSV), "  1,   2\n  3,   4\n");
    // Each channel becomes a plane of its own, counted from 1.
    EXPECT_EQ(text(pairs, Formatter::FORMAT_MATLAB),
              "(:, :, 1) = \n  1,   3;\n  5,   7\n(:, :, 2) = \n  2,   4;\n  6,   8");
    EXPECT_EQ(text(Mat()), "[]");
    EXPECT_ERROR(-215, "m.dims <= 2", text(Mat(std::vector<int>{1, 2, 3}, KX_8U)));
    std::ostringstream values;
    values << Point(1, 2) << Scalar(0.5) << Matx22f::eye();
    EXPECT_EQ(values.str(), "[1, 2][0.5, 0, 0, 0][1, 0;\n 0, 1]");
}

TEST(Formatter, PrintsNumbersTheSameEverywhere) {
    const char* const before = std::setlocale(LC_NUMERIC, nullptr);
    // Copied, because a later setlocale may overwrite the text behind the pointer.
    const std::string saved = before;
    // German writes a decimal comma, which must not reach the output. Where this locale isn't
    // installed the call changes nothing, and the expectations hold all the same.
    std::setlocale(LC_NUMERIC, "de_DE.UTF-8");
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const Mat m = Mat_<double>{{0.1, -1e300, nan, -nan, 1.5}};
    EXPECT_EQ(text(m), "[0.1, -1e+300, nan, nan, 1.5]");
    const Ptr<Formatter> hex = Formatter::get();
    // A precision of -1 gives hexadecimal digits: 1.5 is 1 + 8/16, so 0x1.8 with exponent 0.
    hex->set64fPrecision(-1);
    std::ostringstream out;
    out << hex->format(m.colRange(4, 5));
    EXPECT_EQ(out.str(), "[0x1.8p+0]");
    // The locale belongs to the whole process, so later tests would inherit the German one.
    std::setlocale(LC_NUMERIC, saved.c_str());
}

}  // namespace
}  // namespace kx
