/*
 * Prepares a color conversion: it checks the source and the requested channels, works out the size
 * of the result and creates it with the source's depth. All checks on the input come before the
 * output is created. Afterwards src and dst are what run() hands to the converting function, and
 * narrow images may by then have become a single long row.
 */
#include "imgproc/src/color/conversion.hpp"

#include <string>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/check.hpp"

namespace kx {

namespace {

std::string textOf(const Choice& choice) {
    std::string text = "kx::Set<";
    for (int i = 0; i < choice.count; i++) text += (i ? ", " : "") + std::to_string(choice.values[i]);
    return text + ">";
}

// Errors name the function by all that it was told to accept.
std::string signature(const Choice& scns, const Choice& dcns, const Choice& depths, FrameSize size) {
    // For the values 3 and 4, textOf gives "kx::Set<3, 4>". The policy is left out of the template
    // arguments for AsSource, but is still named at the end.
    const std::string s = textOf(scns), d = textOf(dcns), v = textOf(depths);
    const std::string policy = size == FrameSize::AsSource  ? "kx::NONE"
                               : size == FrameSize::OfFrame ? "kx::TO_YUV"
                                                            : "kx::FROM_YUV";
    const std::string last = size == FrameSize::AsSource ? "" : ", " + policy;
    return "kx::CvtHelper<" + s + ", " + d + ", " + v + last +
           ">::CvtHelper(InputArray, OutputArray, int) [VScn = " + s + ", VDcn = " + d + ", VDepth = " + v +
           ", sizePolicy = " + policy + "]";
}

}  // namespace

Conversion::Conversion(InputArray _src, OutputArray _dst, int dcn, const Choice& scns, const Choice& dcns,
                       const Choice& depths, FrameSize size) {
    constexpr const char* self = "CvtHelper";
    KX_AssertIn(self, !_src.empty());
    src = _src.getMat();
    KX_AssertIn(self, src.dims <= 2);
    const int scn = src.channels(), depth = src.depth();
    // The text is built only on failure, and `function` has to outlive the call because the
    // context holds a bare pointer into it.
    const auto fail = [&](auto failed, int value, int line, const char* message, const char* name, const char* rule) {
        const std::string function = signature(scns, dcns, depths, size);
        failed(value, {function.c_str(), __FILE__, line, detail::CheckCustom, message, name, rule});
    };
    // The exact pointer type picks the overload that takes a single number.
    constexpr void (*failedNumber)(int, const detail::CheckContext&) = detail::check_failed_auto;
    constexpr void (*failedDepth)(int, const detail::CheckContext&) = detail::check_failed_MatDepth;
    if (!scns.contains(scn))
        fail(failedNumber, scn, __LINE__, "Invalid number of channels in input image", "scn", "VScn::contains(scn)");
    if (!dcns.contains(dcn))
        fail(failedNumber, dcn, __LINE__, "Invalid number of channels in output image", "dcn", "VDcn::contains(dcn)");
    if (!depths.contains(depth))
        fail(failedDepth, depth, __LINE__, "Unsupported depth of input image", "depth", "VDepth::contains(depth)");

    Size sz = src.size();
    if (size == FrameSize::OfFrame) {
        KX_AssertIn(self, sz.width % 2 == 0 && sz.height % 2 == 0);
        // A picture of 640 x 480 becomes a frame of 640 x 720, and the branch below turns 720 back
        // into 480.
        sz.height += sz.height / 2;
    } else if (size == FrameSize::OfPicture) {
        KX_AssertIn(self, sz.width % 2 == 0 && sz.height % 3 == 0);
        sz.height = sz.height / 3 * 2;
    }
    const int type = KX_MAKETYPE(depth, dcn);
    if (type == src.type() && size == FrameSize::AsSource)
        dst = createOutput(_dst, src, type, {&src});  // perhaps in place
    else
        dst = createOutput(_dst, sz.height, sz.width, type, {&src});

    // Rows of a few pixels are joined, or beginning them would take most of the time. The last digits of floats depend
    // on where rows begin.
    const bool isExact = size == FrameSize::AsSource && depth != KX_32F;
    // Joining needs both sides without gaps between rows, and the limit on the total keeps cols *
    // rows within an int. An image 10 wide and 100 high becomes one row of 1000, so src.rows is no
    // longer the picture's height.
    if (isExact && src.cols < 32 && src.total() < 1 << 28 && src.isContinuous() && dst.isContinuous())
        for (Mat* const m : {&src, &dst}) {  // reshape would take longer than small images
            m->cols *= m->rows;
            m->rows = 1;
        }
}

}  // namespace kx
