// Where data files may lie: in the places of the caller, then of the environment, and only then of the build or the
// installation.
#include "kestrix2/core/datafile.hpp"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

#include "build_info.hpp"
#include "core/src/system/singleton.hpp"
#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/filesystem.hpp"
#include "kestrix2/core/logging.hpp"
#include "kestrix2/core/tls.hpp"

namespace kx::utils {

namespace {

// Tries one place after another for a data file and returns the first readable hit, or an empty
// string. The longer findDataFile copies the registered places under the lock, then tries the name
// as given, the search paths, the environment, the build tree, the source tree and the installed
// data. A Search carries the name and the subdirectories through these steps and keeps the hit.
// The two add functions fill the shared places, and the shorter findDataFile adds an error for
// required files.
constexpr char dataBelowBuild[] = "..//";
constexpr char sourceMarker[] = "modules/core/include/kestrix2/core/version.hpp";
constexpr char dataFromBinary[] = "../../../etc";
constexpr char dataBelowPrefix[] = "etc";

struct SearchPlaces {
    // Both lists are read from the back, so later additions win. Of the two defaults, the
    // directory itself comes before its "data".
    std::vector<std::string> paths, subDirectories{"data", ""};
};

// One search for one file. Its members log their caller's line.
class Search {
public:
    Search(const std::string& relativePath, const std::vector<std::string>& subDirectories)
        : relativePath_(relativePath), subDirectories_(subDirectories) {}

    // Set by tryFile() on success, so it is meaningful once one of the try functions has returned
    // true.
    std::string found;

    bool tryFile(const std::string& directory, int line = __builtin_LINE()) {
        const std::string path = fs::join(directory, relativePath_);
        KX_Log(Debug, format("... Line %d: trying open '%s'", line, path.c_str()));
        // access() also succeeds for a readable directory, which must not pass as a data file.
        if (fs::isDirectory(path) || access(path.c_str(), R_OK) != 0) return false;
        found = path;
        return true;
    }

    bool tryDirectory(const std::string& directory, int line = __builtin_LINE()) {
        // The line is handed on explicitly; the default argument inside the lambda would log this
        // place instead of the caller's. With the default subdirectories, "/d" and "x" lead to
        // "/d/x" and then "/d/data/x".
        return fs::isDirectory(directory) &&
               std::any_of(subDirectories_.rbegin(), subDirectories_.rend(),
                           [&](const std::string& sub) { return tryFile(fs::join(directory, sub), line); });
    }

    bool tryListed(const std::string& variable, const std::vector<std::string>& directories,
                   int line = __builtin_LINE()) {
        // Goes in the order of the list, unlike the registered paths. An entry that is no
        // directory only causes a warning, as tryDirectory() refuses it and the loop goes on.
        for (const std::string& directory : directories) {
            if (!fs::isDirectory(directory))
                KX_Log(Warning, variable + " is specified but it is not a directory: " + directory);
            else
                KX_Log(Debug, "utils::findDataFile(): trying " + variable + "=" + directory);
            if (tryDirectory(directory, line)) return true;
        }
        return false;
    }

private:
    // Only references are kept, so the name and the list must outlive the search.
    const std::string& relativePath_;
    const std::vector<std::string>& subDirectories_;
};

bool isSubDirectory(const std::string& base, const std::string& path) {
    const auto isSlash = [](char c) { return c == '/' || c == '\\'; };
    // A slash at the end of the base is left out of the comparison, so "/a/b/" and "/a/b" act
    // alike.
    const size_t length = base.size() - (!base.empty() && isSlash(base.back()));
    // A directory counts as lying below itself. The match must end at a slash: "/a/b" contains
    // "/a/b/c" but not "/a/bc". The size is tested first, so that equal() does not read past the
    // end of the path.
    const bool result = !base.empty() && path.size() >= length &&
                        std::equal(base.begin(), base.begin() + length, path.begin(),
                                   [&](char a, char b) { return a == b || (isSlash(a) && isSlash(b)); }) &&
                        (path.size() == length || isSlash(path[length]));
    KX_Log(Verbose, format("[VERB0:%d] isSubDirectory(): base: %s  path: %s  => result: %s", getThreadID(),
                           base.c_str(), path.c_str(), result ? "TRUE" : "FALSE"));
    return result;
}

bool liesBelow(const std::string& base, const std::string& path) {
    // The plain texts are compared first; the canonical forms then catch links and ".." parts.
    return isSubDirectory(base, path) || isSubDirectory(fs::canonical(base), fs::canonical(path));
}

// The file that the code at `address` was loaded from; empty if that is not known.
std::string locateLibraryBinary(const void* address) {
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        unsigned long long start, end;
        const auto a = reinterpret_cast<uintptr_t>(address);
        // Each mapping begins with its address range in hexadecimal, whose end is exclusive.
        if (std::sscanf(line.c_str(), "%llx-%llx", &start, &end) == 2 && start <= a && a < end) {
            // The file name starts at the first slash of the line. A mapping without a file has
            // none and gives an empty result.
            const size_t path = line.find('/');
            return path == line.npos ? "" : line.substr(path);
        }
    }
    return {};
}

}  // namespace

void addDataSearchPath(const std::string& path) {
    // A path that is no directory at this moment is dropped without a message, even if it is
    // created later.
    if (!fs::isDirectory(path)) return;
    SearchPlaces& places = lazySingleton<SearchPlaces>();
    const std::lock_guard lock(getInitializationMutex());
    places.paths.push_back(path);
}

void addDataSearchSubDirectory(const std::string& subDirectory) {
    SearchPlaces& places = lazySingleton<SearchPlaces>();
    const std::lock_guard lock(getInitializationMutex());
    // Not checked for existence, since it is joined to each searched directory only during a
    // search.
    places.subDirectories.push_back(subDirectory);
}

std::string findDataFile(const std::string& relativePath, const char* configurationName,
                         const std::vector<std::string>* searchPaths, const std::vector<std::string>* subDirectories) {
    // A null name selects the default variable, while an empty one skips the environment
    // altogether.
    const std::string variable = configurationName ? configurationName : "KESTRIX_DATA_PATH";
    KX_Log(Debug, "utils::findDataFile('" + relativePath + "', " + variable + ")");

    std::vector<std::string> paths, subs;
    {
        SearchPlaces& places = lazySingleton<SearchPlaces>();
        const std::lock_guard lock(getInitializationMutex());
        // Lists from the caller replace the registered ones and are not added to them. Working on
        // copies keeps the lock away from the file accesses and logging that follow.
        paths = searchPaths ? *searchPaths : places.paths;
        subs = subDirectories ? *subDirectories : places.subDirectories;
    }
    Search search(relativePath, subs);

    // Joined to nothing, the name stays as it is: absolute, or relative to the current directory.
    if (search.tryFile("")) return search.found;
    // The newest path comes first, and the file must lie directly in it: subdirectories are not
    // tried here.
    if (std::any_of(paths.rbegin(), paths.rend(), [&](const std::string& path) { return search.tryFile(path); }))
        return search.found;

    if (!variable.empty()) {
        // The hint is tried first and may miss without consequences. The variable itself is
        // binding: once it lists a path, a miss ends the search below, so that no file from the
        // build or the installation replaces the one asked for.
        const std::string hint = variable + "_HINT";
        if (search.tryListed(hint, getConfigurationParameterPaths(hint.c_str()))) return search.found;
        const std::vector<std::string> listed = getConfigurationParameterPaths(variable.c_str());
        if (search.tryListed(variable, listed)) return search.found;
        if (!listed.empty()) {
            KX_Log(Info, "utils::findDataFile(): can't find data file via " + variable +
                             " configuration override: " + relativePath);
            return {};
        }
    }

    const auto tryBuildTree = [&search] {
        KX_Log(Debug, std::string("utils::findDataFile(): <build>/") + dataBelowBuild);
        return search.tryDirectory(fs::join(BuildDirectory, dataBelowBuild));
    };
    const auto tryInstalled = [&search](const char* where, const std::string& directory) {
        KX_Log(Debug, std::string("utils::findDataFile(): trying install path") + where + ": " + directory);
        // Only explains the miss in the log; tryDirectory() makes the same test itself.
        if (!fs::isDirectory(directory))
            KX_Log(Debug, "utils::findDataFile(): ... skip, not a valid directory: " + directory);
        return search.tryDirectory(directory);
    };

    const std::string current = fs::getcwd();
    // Remembered so that the build tree is not searched a second time on account of the library's
    // own place.
    const bool inBuildTree = liesBelow(BuildDirectory, current);
    if (inBuildTree) {
        KX_Log(Debug, "utils::findDataFile(): the current directory is build sub-directory: " + current);
        if (tryBuildTree()) return search.found;
    }

    std::string source = current;
    // Looks at the current directory and the two above it: "/k/modules/core", then
    // "/k/modules/core/..", then "/k/modules/core/../..". The first one with the marker ends the
    // climb, whether or not the file is there.
    for (int level = 0; level < 3; level++, source = fs::join(source, "/.."))
        if (fs::exists(fs::join(source, sourceMarker))) {
            KX_Log(Debug, "utils::findDataFile(): the current directory is source sub-directory: " + source);
            KX_Log(Debug, "utils::findDataFile(): <source>" + source);
            if (search.tryDirectory(source)) return search.found;
            break;
        }

    // The address of a function from this file leads to the binary that contains it. This function
    // has no overloads, so its address is unambiguous.
    const std::string binary = locateLibraryBinary(reinterpret_cast<const void*>(&addDataSearchPath));
    KX_Log(Debug, "Detected module path: '" + binary + "'");
    if (!inBuildTree && liesBelow(BuildDirectory, binary)) {
        KX_Log(Debug, "utils::findDataFile(): the binary module directory is build sub-directory: " + binary);
        if (tryBuildTree()) return search.found;
    }
    if (!binary.empty() &&
        tryInstalled(" (from binary path)", fs::join(binary.substr(0, binary.rfind('/')), dataFromBinary)))
        return search.found;
    // The fixed prefix counts only if the binary lies below it or its place is unknown. A library
    // loaded from elsewhere thus does not pick up the data of another installation.
    if ((binary.empty() || liesBelow(InstallPrefix, binary)) &&
        tryInstalled("", fs::join(InstallPrefix, dataBelowPrefix)))
        return search.found;
    return {};
}

std::string findDataFile(const std::string& relativePath, bool required, const char* configurationName) {
    KX_Log(Debug, format("kx::utils::findDataFile('%s', %s, %s)", relativePath.c_str(), required ? "true" : "false",
                         configurationName ? configurationName : "NULL"));
    const std::string path = findDataFile(relativePath, configurationName, nullptr, nullptr);
    // A miss is an error only for a required file; other callers must test for the empty path.
    if (path.empty() && required)
        KX_Error(Error::Unspecified, "Kestrix: Can't find required data file: " + relativePath);
    return path;
}

}  // namespace kx::utils
