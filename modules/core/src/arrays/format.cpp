// Prints arrays. A style says which brackets and separators stand where; one cursor walks the elements for all styles.
#include <charconv>
#include <cstdio>
#include <optional>
#include <ostream>

#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/format.hpp"

namespace kx {

namespace {

// What a style puts around rows and, in arrays of several channels, around elements; 0 is nothing.
struct Brackets {
    // A row separator is read only where rowEnd is 0, since a closing bracket brings its own
    // comma.
    char rowStart, rowEnd, rowSeparator, elementStart, elementEnd;
};

// A state machine that hands out the text piece by piece. stage_ names the piece to come, and
// row_, column_ and channel_ the element it belongs to. Most pieces are built in piece_, so a
// returned pointer holds only until the next call of next().
class FormattedImpl final : public Formatted {
public:
    // At most 20 digits keep a number within piece_: sign, 20 digits, point and an exponent like
    // e-308 make 27 characters. A negative precision passes unchanged and selects hexadecimal
    // output.
    FormattedImpl(std::string opening, std::string closing, const Mat& m, Brackets brackets, bool oneLine,
                  bool planeOrder, int precision)
        : opening_(std::move(opening)),
          closing_(std::move(closing)),
          matrix_(m),
          channels_(m.channels()),
          brackets_(brackets),
          oneLine_(oneLine),
          planeOrder_(planeOrder),
          precision_(std::min(precision, 20)) {
        // The cursor knows only rows and columns.
        KX_Assert(m.dims <= 2);
    }

    // The row and column are set to 0 by later stages, but in plane order nothing else puts the
    // channel back.
    void reset() override {
        stage_ = Stage::Opening;
        channel_ = 0;
    }

    // Each case sets the following stage before it returns or breaks. A break goes round the loop
    // again, so a stage without text in this style yields no piece.
    const char* next() override {
        for (;;) {
            switch (stage_) {
                case Stage::Opening:
                    row_ = 0;
                    // An empty array goes straight to its closing text, as there is no element to
                    // read.
                    stage_ = matrix_.empty() ? Stage::Closing : planeOrder_ ? Stage::PlaneHeader : Stage::RowStart;
                    return opening_.c_str();
                case Stage::PlaneHeader:
                    return planeHeader();
                case Stage::RowStart: {
                    column_ = 0;
                    stage_ = Stage::ElementStart;
                    char* end = piece_;
                    // Later rows are indented by the length of the opening: 7 spaces under
                    // "array([". The limit of 30 leaves room for one bracket and the terminating
                    // zero in the 32 bytes.
                    if (row_ > 0) end = std::fill_n(piece_, std::min<size_t>(opening_.size(), 30), ' ');
                    if (brackets_.rowStart) *end++ = brackets_.rowStart;
                    *end = 0;
                    if (end != piece_) return piece_;
                    break;
                }
                case Stage::ElementStart:
                    stage_ = Stage::Value;
                    // In plane order the channel belongs to the whole plane and must survive from
                    // element to element.
                    if (!planeOrder_) channel_ = 0;
                    if (channels_ > 1 && brackets_.elementStart) return piece(brackets_.elementStart);
                    break;
                case Stage::Value:
                    printValue();
                    stage_ = Stage::ElementEnd;
                    // With 3 channels, the first two values lead to a gap and the third ends the
                    // element. In plane order the increment isn't evaluated, so the channel stays.
                    if (!planeOrder_ && ++channel_ < channels_) stage_ = Stage::ChannelGap;
                    return piece_;
                case Stage::ChannelGap:
                    stage_ = Stage::Value;
                    return ", ";
                case Stage::ElementEnd:
                    stage_ = ++column_ < matrix_.cols ? Stage::ElementGap : Stage::RowEnd;
                    if (channels_ > 1 && brackets_.elementEnd) return piece(brackets_.elementEnd);
                    break;
                case Stage::ElementGap:
                    stage_ = Stage::ElementStart;
                    return ", ";
                case Stage::RowEnd: {
                    stage_ = Stage::LineBreak;
                    const bool more = ++row_ < matrix_.rows;
                    // Gives "]," between rows and "]" after the last one, where the zero ends the
                    // piece early.
                    if (brackets_.rowEnd) return piece(brackets_.rowEnd, more ? ',' : '\0');
                    if (brackets_.rowSeparator && more) return piece(brackets_.rowSeparator);
                    break;
                }
                case Stage::LineBreak:
                    if (row_ < matrix_.rows) {
                        stage_ = Stage::RowStart;
                        return oneLine_ ? " " : "\n";
                    }
                    // After the last row, planeHeader() decides whether another channel follows.
                    stage_ = planeOrder_ ? Stage::PlaneHeader : Stage::Closing;
                    break;
                case Stage::Closing:
                    stage_ = Stage::Done;
                    return closing_.c_str();
                case Stage::Done:
                    return nullptr;
            }
        }
    }

private:
    enum class Stage {
        Opening,
        PlaneHeader,
        RowStart,
        ElementStart,
        Value,
        ChannelGap,
        ElementEnd,
        ElementGap,
        RowEnd,
        LineBreak,
        Closing,
        Done
    };

    const char* piece(char a, char b = 0) {
        piece_[0] = a;
        piece_[1] = b;
        piece_[2] = 0;
        return piece_;
    }

    // The row is past the end only when a plane has been printed, which tells the first header
    // from later ones. Two channels give headers numbered 1 and 2; the third call finds no channel
    // left and moves on to the closing text.
    const char* planeHeader() {
        const bool following = row_ >= matrix_.rows;
        if (following) {
            if (++channel_ >= channels_) {
                stage_ = Stage::Closing;
                // A null pointer would end the output before the closing text.
                return "";
            }
            row_ = 0;
        }
        stage_ = Stage::RowStart;
        std::snprintf(piece_, sizeof piece_, "%s(:, :, %d) = \n", following ? "\n" : "", channel_ + 1);
        return piece_;
    }

    void printValue() {
        const uchar* const p = matrix_.ptr(row_, column_) + channel_ * matrix_.elemSize1();
        // Bytes are padded to three places so that columns line up: 7 becomes "  7".
        withEveryType(matrix_.depth(), [&]<class T> {
            const T v = *reinterpret_cast<const T*>(p);
            if constexpr (std::is_integral_v<T>)
                std::snprintf(piece_, sizeof piece_, sizeof v == 1 ? "%3d" : "%d", v);
            else
                printReal(v);
        });
    }

    // As "%.*g" and "%a" print in the C locale, whatever the locale is. The sign of a NaN says nothing.
    void printReal(double v) {
        char *p = piece_, *const end = piece_ + sizeof piece_ - 1;
        if (v != v) v = std::numeric_limits<double>::quiet_NaN();
        if (precision_ >= 0) {
            p = std::to_chars(p, end, v, std::chars_format::general, precision_).ptr;
        } else {
            // The sign is written apart because "0x" must stand between it and the digits, which
            // to_chars leaves without a prefix: -1.5 becomes -0x1.8p+0. Infinities and NaN get no
            // prefix.
            if (std::signbit(v)) *p++ = '-';
            if (std::isfinite(v)) p = std::copy_n("0x", 2, p);
            p = std::to_chars(p, end, std::fabs(v), std::chars_format::hex).ptr;
        }
        *p = 0;
    }

    const std::string opening_, closing_;
    const Mat matrix_;
    const int channels_;
    const Brackets brackets_;
    const bool oneLine_, planeOrder_;
    const int precision_;
    Stage stage_ = Stage::Opening;
    int row_ = 0, column_ = 0, channel_ = 0;
    char piece_[32];
};

// Holds the settings; format() passes them on by value, so later changes don't touch texts already
// made.
class FormatterImpl final : public Formatter {
public:
    explicit FormatterImpl(FormatType type) : type_(type) {}

    void set16fPrecision(int p) override { precision16f_ = p; }
    void set32fPrecision(int p) override { precision32f_ = p; }
    void set64fPrecision(int p) override { precision64f_ = p; }
    void setMultiline(bool ml) override { multiline_ = ml; }

    Ptr<Formatted> format(const Mat& m) const override {
        const int precision = m.depth() == KX_64F   ? precision64f_
                              : m.depth() == KX_16F ? precision16f_.value_or(precision32f_)
                                                    : precision32f_;
        const auto text = [&](std::string opening, std::string closing, Brackets b, bool planeOrder = false) {
            return makePtr<FormattedImpl>(std::move(opening), std::move(closing), m, b, m.rows == 1 || !multiline_,
                                          planeOrder, precision);
        };
        // A single column drops the row brackets and becomes a flat list, with the separator
        // supplying the commas. Two rows of two bytes give "[[  1,   2]," and " [  3,   4]]".
        const bool column = m.cols == 1;
        const Brackets nested{column ? '\0' : '[', column ? '\0' : ']', ',', '[', ']'};
        switch (type_) {
            case FORMAT_MATLAB:
                return text("", "", {0, 0, ';', 0, 0}, true);
            case FORMAT_CSV:
                return text("", m.rows > 1 ? "\n" : "", {0, 0, 0, 0, 0});
            case FORMAT_PYTHON:
                return text("[", "]", nested);
            case FORMAT_NUMPY: {
                // Indexed by depth, so the names must stand in the order of the depth codes.
                static constexpr const char* types[] = {"uint8", "int8",    "uint16",  "int16",
                                                        "int32", "float32", "float64", "float16"};
                // Qualified, because the member format() hides the function of that name.
                return text("array([", kx::format("], dtype='%s')", types[m.depth()]), nested);
            }
            case FORMAT_C:
                return text("{", "}", {0, 0, ',', 0, 0});
            default:
                return text("[", "]", {0, 0, ';', 0, 0});
        }
    }

private:
    const FormatType type_;
    std::optional<int> precision16f_;  // until it is set, that of floats
    // Significant digits. Eight hide the rounding of a float: 0.1f prints as 0.1, where sixteen
    // would show 0.1000000014901161.
    int precision32f_ = 8, precision64f_ = 16;
    bool multiline_ = true;
};

}  // namespace

Ptr<Formatter> Formatter::get(FormatType type) { return makePtr<FormatterImpl>(type); }

std::ostream& operator<<(std::ostream& out, const Ptr<Formatted>& text) {
    // The cursor stays at the end after printing, so without this a second output of the same text
    // would be empty.
    text->reset();
    while (const char* piece = text->next()) out << piece;
    return out;
}

std::ostream& operator<<(std::ostream& out, const Mat& m) { return out << Formatter::get()->format(m); }

}  // namespace kx
