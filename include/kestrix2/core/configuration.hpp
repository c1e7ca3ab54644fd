// Settings from the environment. Nothing is cached: each call reads the variable anew.
#pragma once

#include <string>
#include <vector>

#include "kestrix2/core/defs.h"

namespace kx::utils {

// The value of the variable `name`, or the default where it is not set. A value that cannot be read as asked raises
// error -5.
KX_API bool getConfigurationParameterBool(const char* name, bool defaultValue);  // 1, True, true, TRUE; 0, False ...
KX_API size_t getConfigurationParameterSizeT(const char* name, size_t defaultValue);  // digits, then KB, MB or nothing
KX_API std::string getConfigurationParameterString(const char* name, const char* defaultValue = nullptr);
KX_API std::vector<std::string> getConfigurationParameterPaths(const char* name,
                                                               const std::vector<std::string>& defaultValue = {});

}  // namespace kx::utils
