// What the library knows about itself and the machine, and its process-wide switches.
#pragma once

#include <string>

#include "kestrix2/core/defs.h"
#include "kestrix2/core/version.hpp"

namespace kx {

KX_API std::string getVersionString();
KX_API int getVersionMajor();
KX_API int getVersionMinor();
KX_API int getVersionRevision();
KX_API const std::string& getBuildInformation();

// A clock that never runs backwards, in ticks of getTickFrequency() a second.
KX_API int64 getTickCount();
KX_API double getTickFrequency();
KX_API int64 getCPUTickCount();

// Features of the processor by number. The vector unit (100) and half precision (9) are always there, whichever
// processor it is; names listed in the environment's KESTRIX_CPU_DISABLE are not.
KX_API bool checkHardwareSupport(int feature);
KX_API std::string getHardwareFeatureName(int feature);  // empty where there is none
KX_API std::string getCPUFeaturesLine();

// Without optimisation no feature is reported as present.
KX_API void setUseOptimized(bool flag);
KX_API bool useOptimized();
KX_API extern bool useOptimizedFlag;

// Set by an application that is about to end the process: objects of the GPU facade are then no longer taken apart.
KX_API extern bool __termination;

// Questions about separate primitives for single processors. There are none, and the answers say so.
namespace zmp {
KX_API uint64 getZmpFeatures();
KX_API uint64 getZmpTopFeatures();
KX_API void setZmpStatus(int status, const char* function = nullptr, const char* file = nullptr, int line = 0);
KX_API int getZmpStatus();
KX_API std::string getZmpErrorLocation();
KX_API std::string getZmpVersion();
KX_API bool useZMP();
KX_API bool useZMP_NotExact();
KX_API void setUseZMP(bool flag);
KX_API void setUseZMP_NotExact(bool flag);
}  // namespace zmp
}  // namespace kx
