// Lines, shapes and text, drawn into an existing image.
//
// Any type of image will do; what lies outside is left out. A color has a value for each of up to 4 channels. The last
// `shift` bits of integer coordinates and sizes are a fraction: with a shift of 2 a line from (1, 2) starts at
// (0.25, 0.5). A line of thickness 2 is 3 pixels thick, of 3 and 4 it is 5, of 5 and 6 it is 7. Closed shapes are
// filled when it is FILLED, outline included.
//
// A picture can be drawn in tiles: what crosses their edges goes on from one to the next. Ellipses, and circles that
// are thick or smooth, are polygons with 72 corners, 1 pixel too small between them at a radius of 1000.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"

namespace kx {

enum LineTypes {
    LINE_4 = 4,            // pixels share an edge
    LINE_8 = 8,            // or a corner
    LINE_ANTIALIASED = 16  // smooth, on images of 8U with 1, 3 or 4 channels
};
enum { FILLED = -1 };

// The pixels of a `LineIterator` with `leftToRight`.
KX_API void line(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness = 1,
                 int lineType = LINE_8, int shift = 0);

// The arrow points to `pt2`; its tip is a fraction of its length.
KX_API void arrowedLine(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness = 1,
                        int lineType = LINE_8, int shift = 0, double tipLength = 0.1);

// Two opposite corners, both part of the rectangle; or the outermost pixels of `rect`.
KX_API void rectangle(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness = 1,
                      int lineType = LINE_8, int shift = 0);
KX_API void rectangle(InputOutputArray img, Rect rect, const Scalar& color, int thickness = 1, int lineType = LINE_8,
                      int shift = 0);

// Of thickness 1, the rim of all pixels within the radius: about half a pixel smaller than the circle.
KX_API void circle(InputOutputArray img, Point center, int radius, const Scalar& color, int thickness = 1,
                   int lineType = LINE_8, int shift = 0);

// An arc of an ellipse with half the size `axes`, turned clockwise by `angle`; or the ellipse within a rectangle. Arcs
// begin and end at whole degrees; from 0 to 360 the ellipse is whole. The smaller one is the start: an arc across 0
// leads from -10 to 10, not from 350 to 10. A filled arc is a sector.
KX_API void ellipse(InputOutputArray img, Point center, Size axes, double angle, double startAngle, double endAngle,
                    const Scalar& color, int thickness = 1, int lineType = LINE_8, int shift = 0);
KX_API void ellipse(InputOutputArray img, const RotatedRect& box, const Scalar& color, int thickness = 1,
                    int lineType = LINE_8);

// The same arc as a polygon with a corner every `delta` degrees.
KX_API void ellipse2Poly(Point center, Size axes, int angle, int arcStart, int arcEnd, int delta,
                         std::vector<Point>& pts);
KX_API void ellipse2Poly(Point2d center, Size2d axes, int angle, int arcStart, int arcEnd, int delta,
                         std::vector<Point2d>& pts);

enum MarkerTypes {
    MARKER_CROSS = 0,
    MARKER_TILTED_CROSS = 1,
    MARKER_STAR = 2,
    MARKER_DIAMOND = 3,
    MARKER_SQUARE = 4,
    MARKER_TRIANGLE_UP = 5,
    MARKER_TRIANGLE_DOWN = 6
};
KX_API void drawMarker(InputOutputArray img, Point position, const Scalar& color, int markerType = MARKER_CROSS,
                       int markerSize = 20, int thickness = 1, int lineType = LINE_8);

// One or several lines through points of 32S; `pts` is a list of points or a list of such lists.
KX_API void polylines(InputOutputArray img, InputArrayOfArrays pts, bool isClosed, const Scalar& color,
                      int thickness = 1, int lineType = LINE_8, int shift = 0);
KX_API void polylines(InputOutputArray img, const Point* const* pts, const int* npts, int ncontours, bool isClosed,
                      const Scalar& color, int thickness = 1, int lineType = LINE_8, int shift = 0);

// Polygons of any form, moved by `offset`. What several of them cover an even number of times stays free: holes.
// Corners lie in whole rows, whatever the shift, unless smooth. Smooth polygons reach half a pixel farther all round.
KX_API void fillPoly(InputOutputArray img, InputArrayOfArrays pts, const Scalar& color, int lineType = LINE_8,
                     int shift = 0, Point offset = Point());
KX_API void fillPoly(InputOutputArray img, const Point* const* pts, const int* npts, int ncontours, const Scalar& color,
                     int lineType = LINE_8, int shift = 0, Point offset = Point());

// Faster, for a polygon that every row crosses twice at the most.
KX_API void fillConvexPoly(InputOutputArray img, InputArray points, const Scalar& color, int lineType = LINE_8,
                           int shift = 0);
KX_API void fillConvexPoly(InputOutputArray img, const Point* pts, int npts, const Scalar& color, int lineType = LINE_8,
                           int shift = 0);

// Contour `contourIdx`, or all for -1. A hierarchy has 4 numbers of 32S for each: the next and the previous contour on
// the same level, the first child, the parent; -1 for none. It brings in the contours below, down to `maxLevel` levels;
// -1 then stands for contour 0 and those that follow it on its level, which is the first one to count. With a
// `maxLevel` of 0 it stands for contour 0 alone, hierarchy or not. No contour that is drawn may be empty.
KX_API void drawContours(InputOutputArray image, InputArrayOfArrays contours, int contourIdx, const Scalar& color,
                         int thickness = 1, int lineType = LINE_8, InputArray hierarchy = noArray(),
                         int maxLevel = INT_MAX, Point offset = Point());

enum FontFaces {
    FONT_SIMPLEX = 0,
    FONT_PLAIN = 1,  // small
    FONT_DUPLEX = 2,
    FONT_COMPLEX = 3,  // with serifs; has Cyrillic letters too, in UTF-8
    FONT_TRIPLEX = 4,
    FONT_COMPLEX_SMALL = 5,
    FONT_SCRIPT_SIMPLEX = 6,  // handwriting
    FONT_SCRIPT_COMPLEX = 7,
    FONT_ITALIC = 16  // added to PLAIN, COMPLEX, TRIPLEX and COMPLEX_SMALL
};

// `org` is the left end of the baseline. For images stored from the bottom up the text is mirrored. Texts
// are ASCII, with FONT_COMPLEX also Cyrillic in UTF-8, but for Yo. Whatever else they hold, such as ends of lines,
// becomes a question mark: one a character with FONT_COMPLEX, else one a byte.
KX_API void putText(InputOutputArray img, const String& text, Point org, int fontFace, double fontScale,
                    const Scalar& color, int thickness = 1, int lineType = LINE_8, bool bottomLeftOrigin = false);

// The size of a text from the baseline up, and how far it reaches below. The height is that of capital letters:
// brackets stick out, and handwriting does to the left and below. To go on after a text, move by the width less the
// thickness.
KX_API Size getTextSize(const String& text, int fontFace, double fontScale, int thickness = 1, int* baseLine = nullptr);

// The scale that gives this size to capital letters.
KX_API double getFontScaleFromHeight(int fontFace, int pixelHeight, int thickness = 1);

// Cuts a line to what lies within the image or rectangle; false if nothing does. The new ends are whole pixels: between
// them, the line may run beside the old one, and one that just misses a corner may count.
KX_API bool clipLine(Size2l imgSize, Point2l& pt1, Point2l& pt2);
KX_API bool clipLine(Size imgSize, Point& pt1, Point& pt2);
KX_API bool clipLine(Rect imgRect, Point& pt1, Point& pt2);

// Walks the pixels of a line, for reading or writing:
//
//     LineIterator it(img, a, b);
//     for (int i = 0; i < it.pixelCount; i++, ++it) ...*it...
//
// Pixels outside the image are left out, which moves none of the others. `leftToRight` starts at the left end.
class KX_API LineIterator {
public:
    LineIterator(const Mat& img, Point pt1, Point pt2, int connectivity = 8, bool leftToRight = false);

    uchar* operator*() const { return current; }  // the pixel's first byte
    LineIterator& operator++() {
        const bool extra = errorTerm < 0;
        errorTerm += baseDelta + (extra ? extraDelta : 0);
        current += baseStep + (extra ? extraStep : 0);
        return *this;
    }
    Point pos() const {  // where it is, as long as the walk lasts
        const ptrdiff_t bytes = current - origin;
        if (bytes == 0) return {};  // also without any pixel, where the sizes are 0
        return {int(bytes % rowStride / pixelBytes), int(bytes / rowStride)};
    }

    uchar* current;
    const uchar* origin;
    int rowStride, pixelBytes;
    int errorTerm;   // below 0, the next step is one to the side too
    int pixelCount;  // of the whole walk
    int baseDelta, extraDelta;
    int baseStep, extraStep;  // in bytes
};

}  // namespace kx
