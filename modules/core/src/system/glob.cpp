// Lists of files by patterns.
#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/filesystem.hpp"

namespace kx {

namespace {

// '*' matches any run of characters, '?' exactly one.
bool matchWildcard(const char* name, const char* wildcard) {
    const char *afterStar = nullptr, *resume = nullptr;
    while (*name) {
        if (*wildcard == '*') {
            afterStar = ++wildcard;
            resume = name;
        } else if (*wildcard == '?' || *wildcard == *name) {
            wildcard++;
            name++;
        } else if (afterStar) {  // let the last '*' match one character more
            wildcard = afterStar;
            name = ++resume;
        } else {
            return false;
        }
    }
    while (*wildcard == '*') wildcard++;
    return !*wildcard;
}

// Where `name` lies in a directory. A backslash in it is a letter like others, unlike in fs::join.
std::string entryPath(const std::string& directory, const std::string& name) {
    return directory.empty() || directory.back() == '/' ? directory + name : directory + "/" + name;
}

class Walk {
public:
    Walk(const std::string& wildcard, bool recursive, bool includeDirectories, std::vector<std::string>& result)
        : wildcard_(wildcard), recursive_(recursive), includeDirectories_(includeDirectories), result_(result) {}

    // Appends the matching entries below `directory`, as paths that begin with `prefix`. Both are copies, because the
    // caller may have taken them from the result.
    void glob_rec(const std::string directory, const std::string prefix) {
        const std::unique_ptr<DIR, int (*)(DIR*)> dir(opendir(directory.c_str()), closedir);
        struct stat info;
        KX_Require(dir && fstat(dirfd(dir.get()), &info) == 0, Error::ObjectNotFound,
                   "could not open directory: " + directory);
        // A link may lead back to a directory that is being walked.
        const std::pair id(info.st_dev, info.st_ino);
        if (std::find(open_.begin(), open_.end(), id) != open_.end()) return;
        open_.push_back(id);

        while (const dirent* const entry = readdir(dir.get())) {
            const std::string name = entry->d_name;
            if (name == "." || name == "..") continue;
            const std::string path = entryPath(directory, name), listed = entryPath(prefix, name);
            if (utils::fs::isDirectory(path)) {
                if (recursive_) glob_rec(path, listed);
                if (!includeDirectories_) continue;
            }
            if (wildcard_.empty() || matchWildcard(name.c_str(), wildcard_.c_str())) result_.push_back(listed);
        }
        open_.pop_back();
    }

private:
    const std::string wildcard_;
    const bool recursive_, includeDirectories_;
    std::vector<std::string>& result_;
    std::vector<std::pair<dev_t, ino_t>> open_;  // the directories from the top to the current one
};

}  // namespace

void glob(std::string pattern, std::vector<std::string>& result, bool recursive) {
    result.clear();
    std::string directory = ".", wildcard;
    if (utils::fs::isDirectory(pattern)) {
        directory = pattern;
        if (directory.size() > 1 && directory.back() == '/') directory.pop_back();
    } else {
        const size_t slash = pattern.rfind('/');
        wildcard = pattern.substr(slash + 1);
        if (slash != pattern.npos) directory = pattern.substr(0, std::max<size_t>(slash, 1));
    }
    utils::fs::glob(directory, wildcard, result, recursive, false);
}

void utils::fs::glob(const std::string& directory, const std::string& pattern, std::vector<std::string>& result,
                     bool recursive, bool includeDirectories) {
    Walk(pattern, recursive, includeDirectories, result).glob_rec(directory, directory);
    std::sort(result.begin(), result.end());
}

void utils::fs::glob_relative(const std::string& directory, const std::string& pattern,
                              std::vector<std::string>& result, bool recursive, bool includeDirectories) {
    Walk(pattern, recursive, includeDirectories, result).glob_rec(directory, "");
    std::sort(result.begin(), result.end());
}

}  // namespace kx
