/*
 * Compares the rows that PaddedRows hands out, byte by byte, with pixels looked up one at a time
 * through borderInterpolate. Views at the edges and inside of an image are crossed with kernels,
 * border types and isolation. Isolation decides whether the pixels around a view count as its
 * neighbours or the border starts at once.
 */
#include "imgproc/src/filters/padded_rows.hpp"

#include "test.hpp"

using namespace kx;
using namespace kx::test;

// Every pixel is the one that the border type names, in the coordinates of the image that counts.
TEST(PaddedRows, ContinueImagesAndViews) {
    const Mat image = noise({6, 7}, KX_8UC3);
    const Scalar value(1, 2, 3);
    const Rect views[] = {{0, 0, 7, 6}, {0, 0, 1, 1}, {6, 2, 1, 4}, {2, 2, 3, 2}, {1, 5, 5, 1}};
    const struct {
        Size ksize;
        Point anchor;
    } kernels[] = {{{3, 3}, {1, 1}}, {{4, 2}, {3, 0}}, {{1, 5}, {0, 4}}, {{15, 15}, {0, 14}}};
    for (const Rect& view : views)
        for (const auto& [ksize, anchor] : kernels)
            for (int type : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101})
                for (int isolated : {0, int(BORDER_ISOLATED)}) {
                    PaddedRows rows(image(view), ksize, anchor, type | isolated, value);
                    if (type == BORDER_WRAP) rows.source = rows.source.clone();  // as for a result that lies there
                    // A view that is not isolated continues into the image around it: for the view
                    // at column 2 with anchor 1, i = 0 is column 1 of the image, but -1 when
                    // isolated.
                    const Mat whole = isolated ? image(view) : image;
                    const Point offset = isolated ? Point() : view.tl();
                    std::vector<uchar> room(rows.width() * 3);
                    ASSERT_EQ(rows.width(), view.width + ksize.width - 1);
                    // A view of 2 rows under a kernel of 15 with anchor 14 is read from -14 to 1,
                    // which makes 2 + 15 - 1 = 16 rows.
                    for (int y = -anchor.y; y < view.height + ksize.height - anchor.y - 1; y++) {
                        const uchar* const row = rows.read(y, room.data());
                        const int wholeY = borderInterpolate(y + offset.y, whole.rows, type);
                        for (int i = 0; i < rows.width(); i++) {
                            const int x = borderInterpolate(i - anchor.x + offset.x, whole.cols, type);
                            // A negative coordinate means that no pixel lies there, so the
                            // constant is due.
                            const Vec3b expected = wholeY < 0 || x < 0 ? Vec3b(1, 2, 3) : whole.at<Vec3b>(wholeY, x);
                            ASSERT_EQ(std::memcmp(row + 3 * i, &expected, 3), 0)
                                << type + isolated << " at " << y << ' ' << i << " of " << view.width << " x "
                                << view.height;
                        }
                    }
                }
}
