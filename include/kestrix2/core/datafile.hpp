// Finds the data files, such as models and tables, that an application needs.
#pragma once

#include <string>
#include <vector>

#include "kestrix2/core/defs.h"

namespace kx::utils {

// Places to look in, the last one added first. A path that is no directory is not added. Every directory but the search
// paths themselves is tried with each sub-directory; at first these are none and "data".
KX_API void addDataSearchPath(const std::string& path);
KX_API void addDataSearchSubDirectory(const std::string& subDirectory);

// The first readable file of that name, or an empty string. In this order it is looked for
// - as given, from the current directory;
// - in the search paths;
// - in the directories that the environment names in the variable `configurationName` + "_HINT", then in
//   `configurationName` itself; if that one is set, the search ends here;
// - in the tree that the library was built in or its sources, if this runs there, and where it was installed.
//
// Null stands for KESTRIX_DATA_PATH and for the places added above.
KX_API std::string findDataFile(const std::string& relativePath, const char* configurationName,
                                const std::vector<std::string>* searchPaths = nullptr,
                                const std::vector<std::string>* subDirectories = nullptr);

// The same with the places added above. A required file that is not found raises error -2.
KX_API std::string findDataFile(const std::string& relativePath, bool required = true,
                                const char* configurationName = nullptr);

}  // namespace kx::utils
