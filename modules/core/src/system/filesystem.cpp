// Files and directories by the calls of the operating system, whose errors become ours.
#include "kestrix2/core/filesystem.hpp"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string_view>

#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/logging.hpp"

namespace kx {

std::string tempfile(const char* suffix) {
    const char* directory = std::getenv("KESTRIX_TEMP_PATH");
    if (!directory || !*directory) {
        directory = "/data/local/tmp";  // on Android
        if (!utils::fs::isDirectory(directory)) directory = "/tmp";
    }
    std::string path = utils::fs::join(directory, "__kestrix_temp.XXXXXX");
    // The platform finds a free name by making the file.
    const int handle = mkstemp(path.data());
    if (handle == -1) return {};
    close(handle);
    unlink(path.c_str());
    if (suffix) path.append(*suffix == '.' ? "" : ".").append(suffix);
    return path;
}

namespace utils::fs {

namespace {

bool isSlash(char c) { return c == '/' || c == '\\'; }

// Removes what `name` stands for in an open directory. Going from one open directory to the next, the walk stays inside
// the tree even if somebody puts a link in the place of a directory meanwhile.
void removeEntry(int parent, const char* name, const std::string& path) {
    struct stat info;
    if (fstatat(parent, name, &info, AT_SYMLINK_NOFOLLOW) != 0) return;
    const bool directory = S_ISDIR(info.st_mode);
    if (directory) {
        const int handle = openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (const std::unique_ptr<DIR, int (*)(DIR*)> dir(fdopendir(handle), closedir); dir) {
            while (const dirent* const entry = readdir(dir.get())) {
                const std::string_view child = entry->d_name;
                if (child != "." && child != "..") removeEntry(handle, entry->d_name, path + "/" + entry->d_name);
            }
        }
    }
    if (unlinkat(parent, name, directory ? AT_REMOVEDIR : 0) != 0)
        KX_Log(Error, (directory ? "Can't remove directory: " : "Can't remove file: ") + path);
}

// The lock belongs to the open file, not to the process, which would lose it as soon as it closes any handle of that
// file. Only very old systems and emulators know no such locks.
bool setLock(int handle, short type, int command = F_OFD_SETLKW) {
    struct flock wholeFile = {};
    wholeFile.l_type = type;
    wholeFile.l_whence = SEEK_SET;
    int result;
    do {
        result = fcntl(handle, command, &wholeFile);
    } while (result == -1 && errno == EINTR);
    return result != -1 || (errno == EINVAL && command != F_SETLKW && setLock(handle, type, F_SETLKW));
}

// A forked process shares the open files of its parent, and their locks. It needs one of its own: that of the process
// if it may not open the file again.
bool setOwnLock(int handle, int& process, short type) {
    if (process != getpid()) {
        const int own = open(("/proc/self/fd/" + std::to_string(handle)).c_str(), O_RDWR | O_CLOEXEC);
        if (own == -1) return setLock(handle, type, F_SETLKW);
        dup3(own, handle, O_CLOEXEC);
        close(own);
        process = getpid();
    }
    return setLock(handle, type);
}

}  // namespace

std::string join(const std::string& base, const std::string& path) {
    if (path.empty()) return base;
    if (base.empty()) return path;
    const bool baseEnds = isSlash(base.back()), pathStarts = isSlash(path.front());
    if (baseEnds && pathStarts) return base + path.substr(1);
    return baseEnds || pathStarts ? base + path : base + "/" + path;
}

std::string canonical(const std::string& path) {
    std::error_code error;
    const std::string result = std::filesystem::canonical(path, error).string();
    return error ? path : result;
}

std::string getcwd() {
    std::error_code error;
    return std::filesystem::current_path(error).string();
}

bool exists(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0;
}

bool isDirectory(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

bool createDirectory(const std::string& path) { return mkdir(path.c_str(), 0777) == 0 || isDirectory(path); }

bool createDirectories(const std::string& path) {
    const std::string directory = path.substr(0, path.find_last_not_of("/\\") + 1);
    if (directory.empty() || isDirectory(directory)) return true;
    size_t slash = directory.rfind('/');
    if (slash == directory.npos) slash = directory.rfind('\\');
    return (slash == directory.npos || createDirectories(directory.substr(0, slash))) && createDirectory(directory);
}

void remove_all(const std::string& path) {
    // A slash at the end would lead through a link.
    const std::string entry = path.substr(0, path.find_last_not_of('/') + 1);
    removeEntry(AT_FDCWD, entry.c_str(), entry);
}

std::string getCacheDirectory(const char*, const char* configurationName) {
    std::string path = configurationName ? getConfigurationParameterString(configurationName) : "";
    if (path.empty() || path == "disabled") return path;
    if (!isDirectory(path)) {
        KX_Log(Warning,
               "Specified non-existed directory, creating Kestrix sub-directory for caching purposes: " + path);
        if (!createDirectories(path)) {
            KX_Log(Error, "Can't create Kestrix cache sub-directory: " + path);
            return {};
        }
    }
    KX_Check(isDirectory(path), "cache_path.empty() || utils::fs::isDirectory(cache_path)");
    return isSlash(path.back()) ? path : path + "/";
}

FileLock::FileLock(const char* path) : handle(open(path, O_RDWR | O_CLOEXEC)), process(getpid()) {
    KX_AssertIn("Impl", handle != -1);
}
FileLock::~FileLock() {
    if (process == getpid()) setLock(handle, F_UNLCK);  // which forked processes may hold open
    close(handle);
}

void FileLock::lock() { KX_Check(setOwnLock(handle, process, F_WRLCK), "pImpl->lock()"); }
void FileLock::lock_shared() { KX_Check(setOwnLock(handle, process, F_RDLCK), "pImpl->lock_shared()"); }
void FileLock::unlock() { KX_Check(setOwnLock(handle, process, F_UNLCK), "pImpl->unlock()"); }
void FileLock::unlock_shared() { KX_Check(setOwnLock(handle, process, F_UNLCK), "pImpl->unlock_shared()"); }

}  // namespace utils::fs
}  // namespace kx
