// Paths, directories and files.
#pragma once

#include <string>
#include <vector>

#include "kestrix2/core/defs.h"

namespace kx {

// Lists the files that a pattern such as "images/*.png" names, or all files of a directory, sorted. Only names are
// matched: '*' stands for any characters, '?' for one. A directory that cannot be read raises error -204.
KX_API void glob(std::string pattern, std::vector<std::string>& result, bool recursive = false);

// A path for a temporary file, in KESTRIX_TEMP_PATH if that is set, which no file has yet. Empty where none can be
// made.
KX_API std::string tempfile(const char* suffix = nullptr);

namespace utils::fs {

// Either slash separates names in a path; the ones added here are '/'.
KX_API std::string join(const std::string& base, const std::string& path);
KX_API std::string canonical(const std::string& path);  // absolute and without links; as given if it does not exist
KX_API std::string getcwd();

KX_API bool exists(const std::string& path);
KX_API bool isDirectory(const std::string& path);

// True if the directory is there afterwards.
KX_API bool createDirectory(const std::string& path);
KX_API bool createDirectories(const std::string& path);  // with its parents

// Removes a file or a whole tree. A link is removed, never followed. What cannot be removed is logged and left behind.
KX_API void remove_all(const std::string& path);

// As kx::glob for one directory, but appends to `result` before sorting it, and can list directories too. An empty
// pattern matches every name. Paths begin with `directory`, or are relative to it.
KX_API void glob(const std::string& directory, const std::string& pattern, std::vector<std::string>& result,
                 bool recursive = false, bool includeDirectories = false);
KX_API void glob_relative(const std::string& directory, const std::string& pattern, std::vector<std::string>& result,
                          bool recursive = false, bool includeDirectories = false);

// The directory for cached files that the variable `configurationName` of the environment names, with a '/' at its end;
// it is made if need be. Empty if there is none, "disabled" if the variable says so.
KX_API std::string getCacheDirectory(const char* subDirectory, const char* configurationName = nullptr);

// Keeps all others who lock an existing file out of it: other processes, and this one through another FileLock.
class KX_API FileLock {
public:
    explicit FileLock(const char* path);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    // Each waits until the lock is granted.
    void lock();
    void lock_shared();

    void unlock();
    void unlock_shared();

private:
    int handle, process;
};

}  // namespace utils::fs
}  // namespace kx
