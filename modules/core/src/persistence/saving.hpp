#pragma once

#include "kestrix2/core/persistence.hpp"

namespace kx {

// A storage for an object that replaces what is in a file. Where values can't be written, `function` raises an error
// and the file stays as it is.
FileStorage openToSave(const std::string& filename, const char* function);

}  // namespace kx
