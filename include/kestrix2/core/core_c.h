/* The legacy interface, callable from C. Failures are raised as C++ exceptions, as everywhere in the library. */
#ifndef KESTRIX2_CORE_CORE_C_H
#define KESTRIX2_CORE_CORE_C_H

#include "kestrix2/core/defs.h"

/* Errors. A handler sees each error in place of the log and cannot stop it; its result is ignored. */
typedef int (*KxErrorCallback)(int code, const char* function, const char* description, const char* file, int line,
                               void* userdata);
KX_C_API void kxError(int code, const char* function, const char* description, const char* file, int line);
KX_C_API const char* kxErrorStr(int code);
KX_C_API KxErrorCallback kxRedirectError(KxErrorCallback handler, void* userdata, void** prevUserdata);
KX_C_API int kxErrorFromZmpStatus(int status);

/* Without effect: errors are no longer kept as a status. The reports are handlers that do nothing. */
KX_C_API int kxGetErrStatus(void);
KX_C_API void kxSetErrStatus(int status);
KX_C_API int kxGetErrMode(void);
KX_C_API int kxSetErrMode(int mode);
KX_C_API int kxGetErrInfo(const char** code, const char** description, const char** file, int* line);
KX_C_API int kxNulDevReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);
KX_C_API int kxStdErrReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);
KX_C_API int kxGuiBoxReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);

/* Blocks aligned to 64 bytes; never null. */
KX_C_API void* kxAlloc(size_t size);
KX_C_API void kxFree_(void* block);

/* One pixel: up to four channels of any depth but 16F, rounded and saturated. With `extendTo12` the pixel is repeated
   until it fills twelve channels. */
typedef struct KxScalar {
    double val[4];
} KxScalar;
KX_C_API void kxScalarToRawData(const KxScalar* scalar, void* data, int type, int extendTo12);
KX_C_API void kxRawDataToScalar(const void* data, int type, KxScalar* scalar);

KX_C_API int kxCheckHardwareSupport(int feature);
KX_C_API int kxUseOptimized(int flag); /* returns the previous flag */
KX_C_API int64 kxGetTickCount(void);
KX_C_API double kxGetTickFrequency(void); /* ticks per microsecond */

KX_C_API void kxSetNumThreads(int count);
KX_C_API int kxGetNumThreads(void);
KX_C_API int kxGetThreadNum(void);

#endif
