/* What cvtColor and kxCvtColor convert, for C++ and C. */
#ifndef KESTRIX2_IMGPROC_COLOR_CODES_H
#define KESTRIX2_IMGPROC_COLOR_CODES_H

#ifdef __cplusplus
namespace kx {
#endif

/* BGR stands for blue, green, red in this order, RGB for the reverse; A is alpha, opaque where the source has none. How
   many channels a color source has, 3 or 4, is seen from the image: a code only tells their order. Frames have 8U, all
   else marked * has 8U, 16U or 32F, where 1 is white and opaque. */
enum ColorConversionCodes {
    /* Order and alpha *. A source of one channel is taken as gray. */
    COLOR_BGR_TO_BGRA = 0,
    COLOR_BGRA_TO_BGR = 1,
    COLOR_BGR_TO_RGBA = 2,
    COLOR_BGRA_TO_RGB = 3,
    COLOR_BGR_TO_RGB = 4,
    COLOR_BGRA_TO_RGBA = 5,
    COLOR_RGB_TO_RGBA = COLOR_BGR_TO_BGRA,
    COLOR_RGBA_TO_RGB = COLOR_BGRA_TO_BGR,
    COLOR_RGB_TO_BGRA = COLOR_BGR_TO_RGBA,
    COLOR_RGBA_TO_BGR = COLOR_BGRA_TO_RGB,
    COLOR_RGB_TO_BGR = COLOR_BGR_TO_RGB,
    COLOR_RGBA_TO_BGRA = COLOR_BGRA_TO_RGBA,

    /* Gray *: 0.299 red + 0.587 green + 0.114 blue. */
    COLOR_BGR_TO_GRAY = 6,
    COLOR_RGB_TO_GRAY = 7,
    COLOR_GRAY_TO_BGR = 8,
    COLOR_GRAY_TO_BGRA = 9,
    COLOR_BGRA_TO_GRAY = 10,
    COLOR_RGBA_TO_GRAY = 11,

    /* Words of 16 bits, as two channels of 8U: blue in the lowest 5 bits, then 6 or 5 bits of green, then 5 of red. The
       bits that they lack come back as 0. */
    COLOR_BGR_TO_565 = 12,
    COLOR_RGB_TO_565 = 13,
    COLOR_565_TO_BGR = 14,
    COLOR_565_TO_RGB = 15,
    COLOR_BGRA_TO_565 = 16,
    COLOR_RGBA_TO_565 = 17,
    COLOR_565_TO_BGRA = 18,
    COLOR_565_TO_RGBA = 19,
    COLOR_GRAY_TO_565 = 20,
    COLOR_565_TO_GRAY = 21,
    COLOR_BGR_TO_555 = 22,
    COLOR_RGB_TO_555 = 23,
    COLOR_555_TO_BGR = 24,
    COLOR_555_TO_RGB = 25,
    COLOR_BGRA_TO_555 = 26, /* the highest bit tells whether alpha is above 0; it is 0 if the source has none */
    COLOR_RGBA_TO_555 = 27,
    COLOR_555_TO_BGRA = 28,
    COLOR_555_TO_RGBA = 29,
    COLOR_GRAY_TO_555 = 30,
    COLOR_555_TO_GRAY = 31,

    /* Luma and two color differences *: Y, Cr, Cb or Y, U, V. Integers cut V where it is large: pure red comes back
       from YUV as 221. */
    COLOR_BGR_TO_YCRCB = 36,
    COLOR_RGB_TO_YCRCB = 37,
    COLOR_YCRCB_TO_BGR = 38,
    COLOR_YCRCB_TO_RGB = 39,
    COLOR_BGR_TO_YUV = 82,
    COLOR_RGB_TO_YUV = 83,
    COLOR_YUV_TO_BGR = 84,
    COLOR_YUV_TO_RGB = 85,

    /* Frames with a quarter of the chroma: one channel, below the luma half as many rows of chroma. It comes in pairs
       UV (NV12) or VU (NV21), or as two planes U, V (I420) or V, U (YV12). The rows of luma are a gray picture by
       themselves, but filters see the chroma below them unless their border type has BORDER_ISOLATED. Two rows of
       a plane share a row of the frame: if rows are padded, convert all of their step, and cut the picture out.

       These and the frames below are video by BT.601: black has a luma of 16 and white of 235. Where a camera uses 0 to
       255, as phones do, whites burn out: `merge` the luma with the enlarged pairs VU for COLOR_YCRCB_TO_BGR. */
    COLOR_NV12_TO_RGB = 90,
    COLOR_NV12_TO_BGR = 91,
    COLOR_NV21_TO_RGB = 92,
    COLOR_NV21_TO_BGR = 93,
    COLOR_NV12_TO_RGBA = 94,
    COLOR_NV12_TO_BGRA = 95,
    COLOR_NV21_TO_RGBA = 96,
    COLOR_NV21_TO_BGRA = 97,
    COLOR_YV12_TO_RGB = 98,
    COLOR_YV12_TO_BGR = 99,
    COLOR_I420_TO_RGB = 100,
    COLOR_I420_TO_BGR = 101,
    COLOR_YV12_TO_RGBA = 102,
    COLOR_YV12_TO_BGRA = 103,
    COLOR_I420_TO_RGBA = 104,
    COLOR_I420_TO_BGRA = 105,
    COLOR_YUV420_TO_GRAY = 106, /* any of them: the luma as it is */
    COLOR_RGB_TO_I420 = 127,
    COLOR_BGR_TO_I420 = 128,
    COLOR_RGBA_TO_I420 = 129,
    COLOR_BGRA_TO_I420 = 130,
    COLOR_RGB_TO_YV12 = 131,
    COLOR_BGR_TO_YV12 = 132,
    COLOR_RGBA_TO_YV12 = 133,
    COLOR_BGRA_TO_YV12 = 134,

    /* Frames with half of the chroma: two channels, the bytes of two pixels in the order that the name tells. */
    COLOR_UYVY_TO_RGB = 107,
    COLOR_UYVY_TO_BGR = 108,
    COLOR_UYVY_TO_RGBA = 111,
    COLOR_UYVY_TO_BGRA = 112,
    COLOR_YUYV_TO_RGB = 115,
    COLOR_YUYV_TO_BGR = 116,
    COLOR_YVYU_TO_RGB = 117,
    COLOR_YVYU_TO_BGR = 118,
    COLOR_YUYV_TO_RGBA = 119,
    COLOR_YUYV_TO_BGRA = 120,
    COLOR_YVYU_TO_RGBA = 121,
    COLOR_YVYU_TO_BGRA = 122,
    COLOR_UYVY_TO_GRAY = 123,
    COLOR_YUYV_TO_GRAY = 124,
    COLOR_YVYU_TO_GRAY = COLOR_YUYV_TO_GRAY,

    /* Colors multiplied by alpha / 255, and back; 4 channels of 8U. */
    COLOR_RGBA_TO_PREMULTIPLIED = 125,
    COLOR_PREMULTIPLIED_TO_RGBA = 126,

    /* Mosaics: one channel of 8U or 16U, named by their top left 2 x 2 pixels. Colors come out as BGR. */
    COLOR_RGGB_TO_BGR = 46, /* the mean of the neighbours */
    COLOR_GRBG_TO_BGR = 47,
    COLOR_BGGR_TO_BGR = 48,
    COLOR_GBRG_TO_BGR = 49,
    COLOR_RGGB_TO_BGR_VNG = 62, /* along the smoothest of 8 directions: slower, sharper; for 8U */
    COLOR_GRBG_TO_BGR_VNG = 63,
    COLOR_BGGR_TO_BGR_VNG = 64,
    COLOR_GBRG_TO_BGR_VNG = 65,
    COLOR_RGGB_TO_BGR_EDGE_AWARE = 135, /* green along edges, not across them */
    COLOR_GRBG_TO_BGR_EDGE_AWARE = 136,
    COLOR_BGGR_TO_BGR_EDGE_AWARE = 137,
    COLOR_GBRG_TO_BGR_EDGE_AWARE = 138,
    COLOR_RGGB_TO_BGRA = 139,
    COLOR_GRBG_TO_BGRA = 140,
    COLOR_BGGR_TO_BGRA = 141,
    COLOR_GBRG_TO_BGRA = 142,
    COLOR_RGGB_TO_GRAY = 86,
    COLOR_GRBG_TO_GRAY = 87,
    COLOR_BGGR_TO_GRAY = 88,
    COLOR_GBRG_TO_GRAY = 89
};

#ifdef __cplusplus
}
#endif

#endif
