/* The image functions for callers from C. What core_c.h says of its operations holds here too: destinations exist.
   Borders repeat the outermost pixels; those of pyramids mirror the image. */
#ifndef KESTRIX2_IMGPROC_IMGPROC_C_H
#define KESTRIX2_IMGPROC_IMGPROC_C_H

#include "kestrix2/core/types_c.h"
#include "kestrix2/imgproc/color_codes.h"

/* Filters. The derivatives along a bottom-up image have the sign that the eye expects; an `aperture` of -1 is for
   Scharr's. `borderType`: 0 the value, 1 the outermost pixels, 2 the image mirrored, 3 the image again, 4 mirrored
   without its outermost pixels. */
KX_C_API void kxFilter2D(const KxArr* src, KxArr* dst, const KxMat* kernel, KxPoint anchor);
KX_C_API void kxSobel(const KxArr* src, KxArr* dst, int dx, int dy, int aperture);
KX_C_API void kxLaplace(const KxArr* src, KxArr* dst, int aperture);
KX_C_API void kxCopyMakeBorder(const KxArr* src, KxArr* dst, KxPoint offset, int borderType, KxScalar value);

/* Morphology. `shape`: 0 rectangle, 1 cross, 2 ellipse, or KX_SHAPE_CUSTOM for the values given, one a position. No
   element stands for a square of 3 x 3. `operation`: 0 erosion, 1 dilation, 2 opening, 3 closing, 4 gradient, 5 top
   hat, 6 black hat. Elements have no -1, which hit or miss needs. */
#define KX_SHAPE_CUSTOM 100
KX_C_API ZebConvKernel* kxCreateStructuringElementEx(int cols, int rows, int anchorX, int anchorY, int shape,
                                                     const int* values);
KX_C_API void kxReleaseStructuringElement(ZebConvKernel** element);
KX_C_API void kxErode(const KxArr* src, KxArr* dst, ZebConvKernel* element, int iterations);
KX_C_API void kxDilate(const KxArr* src, KxArr* dst, ZebConvKernel* element, int iterations);
KX_C_API void kxMorphologyEx(const KxArr* src, KxArr* dst, KxArr* temp, ZebConvKernel* element, int operation,
                             int iterations); /* `temp` is not used */

/* Geometry. `flags`: how to interpolate (0 nearest, 1 linear, 2 cubic, 3 area, 4 Lanczos), plus 8 to fill what lies
   outside of the source, which is left alone else, plus 16 if the map leads from the destination to the source; for the
   polar functions plus 256 for a logarithmic radius. The matrix functions return the matrix that they fill. */
KX_C_API void kxResize(const KxArr* src, KxArr* dst, int interpolation);
KX_C_API void kxWarpAffine(const KxArr* src, KxArr* dst, const KxMat* mapMatrix, int flags, KxScalar fillValue);
KX_C_API void kxWarpPerspective(const KxArr* src, KxArr* dst, const KxMat* mapMatrix, int flags, KxScalar fillValue);
KX_C_API void kxRemap(const KxArr* src, KxArr* dst, const KxArr* mapx, const KxArr* mapy, int flags,
                      KxScalar fillValue);
KX_C_API void kxConvertMaps(const KxArr* map1, const KxArr* map2, KxArr* dstMap1, KxArr* dstMap2);
KX_C_API void kxLinearPolar(const KxArr* src, KxArr* dst, KxPoint2D32f center, double maxRadius, int flags);
KX_C_API void kxLogPolar(const KxArr* src, KxArr* dst, KxPoint2D32f center, double magnitudeScale, int flags);
KX_C_API KxMat* kx2DRotationMatrix(KxPoint2D32f center, double angle, double scale, KxMat* mapMatrix);
KX_C_API KxMat* kxGetAffineTransform(const KxPoint2D32f* src, const KxPoint2D32f* dst, KxMat* mapMatrix);
KX_C_API KxMat* kxGetPerspectiveTransform(const KxPoint2D32f* src, const KxPoint2D32f* dst, KxMat* mapMatrix);

/* Pyramids: `extraLayers` + 1 matrices, the first one a view of the source. Their sizes are given, or follow from
   `rate`. They lie in `buffer` if there is one, and are computed, of all channels, if `calc` is not 0. */
#define KX_GAUSSIAN_5x5 7
KX_C_API void kxPyrDown(const KxArr* src, KxArr* dst, int filter);
KX_C_API void kxPyrUp(const KxArr* src, KxArr* dst, int filter);
KX_C_API KxMat** kxCreatePyramid(const KxArr* src, int extraLayers, double rate, const KxSize* layerSizes,
                                 KxArr* buffer, int calc, int filter);
KX_C_API void kxReleasePyramid(KxMat*** pyramid, int extraLayers);

/* Colors. `code`: one of color_codes.h, such as COLOR_BGR_TO_GRAY. */
KX_C_API void kxCvtColor(const KxArr* src, KxArr* dst, int code);

/* Thresholds. `type`: 0 binary, 1 binary inverted, 2 truncated, 3 to zero, 4 to zero inverted; kxThreshold finds the
   threshold itself, and returns it, with one of the methods added. Adaptive `method`: 0 mean, 1 Gaussian. */
#define KX_THRESH_OTSU 8
#define KX_THRESH_TRIANGLE 16
KX_C_API double kxThreshold(const KxArr* src, KxArr* dst, double threshold, double maxValue, int type);
KX_C_API void kxAdaptiveThreshold(const KxArr* src, KxArr* dst, double maxValue, int method, int type, int blockSize,
                                  double offset);

/* Edges and corners. kxCanny takes the true length of the gradient if the highest bit of `aperture` is set, else the
   sum of its parts. `eigImage` and `tempImage` are not used. `cornerCount` holds how many corners there is room for,
   and then how many there are; with 0 there must be room for all that are found. */
KX_C_API void kxCanny(const KxArr* image, KxArr* edges, double threshold1, double threshold2, int aperture);
KX_C_API void kxCornerMinEigenVal(const KxArr* image, KxArr* dst, int blockSize, int aperture);
KX_C_API void kxCornerHarris(const KxArr* image, KxArr* dst, int blockSize, int aperture, double k);
KX_C_API void kxCornerEigenValsAndVecs(const KxArr* image, KxArr* dst, int blockSize, int aperture);
KX_C_API void kxPreCornerDetect(const KxArr* image, KxArr* dst, int aperture);
KX_C_API void kxGoodFeaturesToTrack(const KxArr* image, KxArr* eigImage, KxArr* tempImage, KxPoint2D32f* corners,
                                    int* cornerCount, double qualityLevel, double minDistance, const KxArr* mask,
                                    int blockSize, int useHarris, double k);

/* Sums over rectangles: the results are one row and one column larger than the image. The last two may be null. */
KX_C_API void kxIntegral(const KxArr* image, KxArr* sum, KxArr* sqSum, KxArr* tiltedSum);

/* Histograms, of one image a dimension. `type`: 0 dense, 1 sparse. `ranges` holds, for each dimension, the lowest value
   and the one above the highest (uniform), or the edges of all bins; without them uniform bins divide 0 to 255, for
   8U. kxMakeHistHeaderForArray lays a histogram over bins of the caller's, who keeps them and the record: kxReleaseHist
   is for those of kxCreateHist and kxCopyHist. `method` of comparing: 0 correlation, 1 chi-square, 2 intersection, 3
   Bhattacharyya's distance, 4 symmetric chi-square, 5 Kullback and Leibler's divergence. kxCalcArrBackProjectPatch
   normalises `hist` itself to `factor`. */
KX_C_API KxHistogram* kxCreateHist(int dims, const int* sizes, int type, float** ranges, int uniform);
KX_C_API KxHistogram* kxMakeHistHeaderForArray(int dims, const int* sizes, KxHistogram* hist, float* data,
                                               float** ranges, int uniform);
KX_C_API void kxSetHistBinRanges(KxHistogram* hist, float** ranges, int uniform);
KX_C_API void kxReleaseHist(KxHistogram** hist);
KX_C_API void kxClearHist(KxHistogram* hist);
KX_C_API void kxCopyHist(const KxHistogram* src, KxHistogram** dst);
KX_C_API void kxThreshHist(KxHistogram* hist, double threshold);
KX_C_API void kxNormalizeHist(KxHistogram* hist, double factor);
KX_C_API void kxGetMinMaxHistValue(const KxHistogram* hist, float* minValue, float* maxValue, int* minIdx, int* maxIdx);
KX_C_API double kxCompareHist(const KxHistogram* hist1, const KxHistogram* hist2, int method);
KX_C_API void kxCalcArrHist(KxArr** images, KxHistogram* hist, int accumulate, const KxArr* mask);
KX_C_API void kxCalcArrBackProject(KxArr** images, KxArr* dst, const KxHistogram* hist);
KX_C_API void kxCalcArrBackProjectPatch(KxArr** images, KxArr* dst, KxSize patchSize, KxHistogram* hist, int method,
                                        double factor);
KX_C_API void kxCalcBayesianProb(KxHistogram** src, int count, KxHistogram** dst);
KX_C_API void kxCalcProbDensity(const KxHistogram* hist, const KxHistogram* mask, KxHistogram* dst, double scale);
KX_C_API void kxEqualizeHist(const KxArr* src, KxArr* dst);

/* Regions. `distType`: KX_DIST_L1, KX_DIST_L2 or KX_DIST_C. `maskSize`: 3, 5, or 0 for exact distances; `userMask` is
   not used, `labels` may be null. `component` may be null; its area ends at the largest int. `labelType`: 0 a label a
   region, 1 a label a zero. `flags`: 4 or 8 neighbours, 0x10000 compares with the seed, 0x20000 fills the mask alone;
   the value for the mask comes times 256. */
KX_C_API void kxDistTransform(const KxArr* src, KxArr* dst, int distType, int maskSize, const float* userMask,
                              KxArr* labels, int labelType);
KX_C_API void kxFloodFill(KxArr* image, KxPoint seedPoint, KxScalar newVal, KxScalar loDiff, KxScalar upDiff,
                          KxConnectedComp* component, int flags, KxArr* mask);

/* Drawing. `lineType`: 8 or 4 neighbours, or 16 for smooth lines; a negative thickness fills the shape. Coordinates
   have `shift` fractional bits. */
KX_C_API void kxLine(KxArr* image, KxPoint pt1, KxPoint pt2, KxScalar color, int thickness, int lineType, int shift);
KX_C_API void kxRectangle(KxArr* image, KxPoint pt1, KxPoint pt2, KxScalar color, int thickness, int lineType,
                          int shift);
KX_C_API void kxRectangleR(KxArr* image, KxRect rect, KxScalar color, int thickness, int lineType, int shift);
KX_C_API void kxCircle(KxArr* image, KxPoint center, int radius, KxScalar color, int thickness, int lineType,
                       int shift);
KX_C_API void kxEllipse(KxArr* image, KxPoint center, KxSize axes, double angle, double startAngle, double endAngle,
                        KxScalar color, int thickness, int lineType, int shift);
KX_C_API void kxFillConvexPoly(KxArr* image, const KxPoint* points, int count, KxScalar color, int lineType, int shift);
KX_C_API void kxFillPoly(KxArr* image, KxPoint** polygons, const int* counts, int polygonCount, KxScalar color,
                         int lineType, int shift);
KX_C_API void kxPolyLine(KxArr* image, KxPoint** lines, const int* counts, int lineCount, int isClosed, KxScalar color,
                         int thickness, int lineType, int shift);
/* For level 0 the first contour alone; for n above 0 also those that follow it, and what lies up to n - 1 levels deep
   in any of them; for -n what lies up to n levels deep in the first one. Only sequences with 0x1000 in their flags,
   which marks curves, are drawn. Outlines of holes, which have bit 15 set, get a color of their own, and so do holes
   that are filled by themselves. */
KX_C_API void kxDrawContours(KxArr* image, KxSeq* contour, KxScalar externalColor, KxScalar holeColor, int maxLevel,
                             int thickness, int lineType, KxPoint offset);
KX_C_API KxScalar kxColorToScalar(double packedColor, int type);
KX_C_API int kxEllipse2Poly(KxPoint center, KxSize axes, int angle, int arcStart, int arcEnd, KxPoint* points,
                            int delta); /* returns how many points; there must be room for them */

/* Text, in a font that kxInitFont has filled. `face`: 0 simplex, 1 plain and small, 2 duplex, 3 complex, 4 triplex, 5
   complex and small, 6 and 7 handwriting; 16 added to 1, 3, 4 or 5 for italics. `shear` is not used; the size
   follows the mean of both scales. The size and the baseline may be null. */
KX_C_API void kxInitFont(KxFont* font, int face, double hscale, double vscale, double shear, int thickness,
                         int lineType);
KX_C_API void kxPutText(KxArr* image, const char* text, KxPoint origin, const KxFont* font, KxScalar color);
KX_C_API void kxGetTextSize(const char* text, const KxFont* font, KxSize* size, int* baseline);

/* Lines. kxClipLine returns whether anything of the line lies in an image of this size, kxInitLineIterator how many
   pixels do. */
KX_C_API int kxClipLine(KxSize size, KxPoint* pt1, KxPoint* pt2);
KX_C_API int kxInitLineIterator(const KxArr* image, KxPoint pt1, KxPoint pt2, KxLineIterator* iterator,
                                int connectivity, int leftToRight);

/* Measures of points, in a sequence or a matrix. kxPointSeqFromMat lays a sequence over a matrix; `seqKind` is 0x1000
   for a curve, 0x5000 for a closed one, and `contour` has room for a KxContour. kxArcLength takes a negative `isClosed`
   from the sequence, and goes on to the point behind an open slice. kxContourArea closes a slice from its last point to
   its first. kxBoundingRect returns what a KxContour remembers, if anything, unless `update` is not 0. */
KX_C_API KxSeq* kxPointSeqFromMat(int seqKind, const KxArr* mat, KxSeq* contour, KxSeqBlock* block);
KX_C_API double kxArcLength(const KxArr* curve, KxSlice slice, int isClosed);
KX_C_API double kxContourArea(const KxArr* contour, KxSlice slice, int oriented);
KX_C_API KxRect kxBoundingRect(KxArr* points, int update);
KX_C_API int kxMinEnclosingCircle(const KxArr* points, KxPoint2D32f* center, float* radius);
KX_C_API KxBox2D kxFitEllipse2(const KxArr* points);

#endif
