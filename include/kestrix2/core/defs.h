/* Element types, limits and the export macro. The only header shared by the C and the C++ interface (C99, C++17). */
#ifndef KESTRIX2_CORE_DEFS_H
#define KESTRIX2_CORE_DEFS_H

#include <limits.h>
#include <stddef.h>
#include <stdint.h>

#if defined _WIN32
#define KX_API
#else
#define KX_API __attribute__((visibility("default")))
#endif

#ifdef __cplusplus
#define KX_EXTERN_C extern "C"
#else
#define KX_EXTERN_C extern
#endif
#define KX_C_API KX_EXTERN_C KX_API

typedef unsigned char uchar;
typedef signed char schar;
typedef unsigned short ushort;
typedef int64_t int64;
typedef uint64_t uint64;

/* An element has one depth (what a channel holds) and 1 to KX_CN_MAX channels. The order of the depths counts: tables
   are indexed by them, integers come before KX_32F, and what holds more comes later, but for KX_16F. */
#define KX_8U 0
#define KX_8S 1
#define KX_16U 2
#define KX_16S 3
#define KX_32S 4
#define KX_32F 5
#define KX_64F 6
#define KX_16F 7
#define KX_DEPTH_MAX 8

#define KX_CN_MAX 512
#define KX_MAX_DIM 32
#define KX_AUTOSTEP 0x7fffffff /* a row step that an allocator replaces with the packed one */

/* A type code holds the depth in bits 0 to 2 and the channel count minus one in bits 3 to 11. */
#define KX_CN_SHIFT 3
#define KX_MAT_DEPTH_MASK 7
#define KX_MAT_CN_MASK (511 << KX_CN_SHIFT)
#define KX_MAT_TYPE_MASK 0xFFF
#define KX_MAT_DEPTH(type) ((type)&KX_MAT_DEPTH_MASK)
#define KX_MAT_CN(type) ((((type)&KX_MAT_CN_MASK) >> KX_CN_SHIFT) + 1)
#define KX_MAT_TYPE(flags) ((flags)&KX_MAT_TYPE_MASK)
#define KX_MAKETYPE(depth, cn) (KX_MAT_DEPTH(depth) + (((cn)-1) << KX_CN_SHIFT))

/* Bytes of one channel: the 4-bit field `depth` of a constant; and of a whole element. */
#define KX_ELEM_SIZE1(type) ((0x28442211 >> (KX_MAT_DEPTH(type) * 4)) & 15)
#define KX_ELEM_SIZE(type) (KX_MAT_CN(type) * KX_ELEM_SIZE1(type))

#define KX_8UC(n) KX_MAKETYPE(KX_8U, n)
#define KX_8SC(n) KX_MAKETYPE(KX_8S, n)
#define KX_16UC(n) KX_MAKETYPE(KX_16U, n)
#define KX_16SC(n) KX_MAKETYPE(KX_16S, n)
#define KX_32SC(n) KX_MAKETYPE(KX_32S, n)
#define KX_32FC(n) KX_MAKETYPE(KX_32F, n)
#define KX_64FC(n) KX_MAKETYPE(KX_64F, n)
#define KX_16FC(n) KX_MAKETYPE(KX_16F, n)

#define KX_8UC1 KX_8UC(1)
#define KX_8UC2 KX_8UC(2)
#define KX_8UC3 KX_8UC(3)
#define KX_8UC4 KX_8UC(4)
#define KX_8SC1 KX_8SC(1)
#define KX_8SC2 KX_8SC(2)
#define KX_8SC3 KX_8SC(3)
#define KX_8SC4 KX_8SC(4)
#define KX_16UC1 KX_16UC(1)
#define KX_16UC2 KX_16UC(2)
#define KX_16UC3 KX_16UC(3)
#define KX_16UC4 KX_16UC(4)
#define KX_16SC1 KX_16SC(1)
#define KX_16SC2 KX_16SC(2)
#define KX_16SC3 KX_16SC(3)
#define KX_16SC4 KX_16SC(4)
#define KX_32SC1 KX_32SC(1)
#define KX_32SC2 KX_32SC(2)
#define KX_32SC3 KX_32SC(3)
#define KX_32SC4 KX_32SC(4)
#define KX_32FC1 KX_32FC(1)
#define KX_32FC2 KX_32FC(2)
#define KX_32FC3 KX_32FC(3)
#define KX_32FC4 KX_32FC(4)
#define KX_64FC1 KX_64FC(1)
#define KX_64FC2 KX_64FC(2)
#define KX_64FC3 KX_64FC(3)
#define KX_64FC4 KX_64FC(4)
#define KX_16FC1 KX_16FC(1)
#define KX_16FC2 KX_16FC(2)
#define KX_16FC3 KX_16FC(3)
#define KX_16FC4 KX_16FC(4)

/* How `reduce` combines elements. */
#define KX_REDUCE_SUM 0
#define KX_REDUCE_AVG 1
#define KX_REDUCE_MAX 2
#define KX_REDUCE_MIN 3

/* Flags of covariance matrices: see `calcCovarMatrix`. */
#define KX_COVAR_SCRAMBLED 0
#define KX_COVAR_NORMAL 1
#define KX_COVAR_USE_AVG 2
#define KX_COVAR_SCALE 4
#define KX_COVAR_ROWS 8
#define KX_COVAR_COLS 16

/* What `distanceTransform` and `kxDistTransform` measure: |dx| + |dy|, the true distance, the larger of the two. */
#define KX_DIST_L1 1
#define KX_DIST_L2 2
#define KX_DIST_C 3

#endif
