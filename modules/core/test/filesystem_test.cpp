/*
 * Runs the path, directory, search and locking helpers against real files, symbolic links,
 * environment variables and child processes. The fixture moves each test into a new directory and
 * back, so relative paths start from an empty place. The current directory belongs to the whole
 * process, so these tests cannot share it between parallel threads.
 */
#include "kestrix2/core/filesystem.hpp"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "setting.hpp"
#include "test.hpp"

namespace kx {
namespace {

namespace fs = utils::fs;
using test::Setting;
using Paths = std::vector<std::string>;

// Runs each test in an empty current directory of its own.
class Filesystem : public testing::Test {
protected:
    Filesystem() : previous(fs::getcwd()) {
        const Setting setting("KESTRIX_TEMP_PATH", testing::TempDir());
        // Only the last part of the temporary name is used, behind a canonical directory, so that
        // canonical paths still compare equal if the temporary path runs through a symbolic link.
        directory = fs::canonical(testing::TempDir()) + "/" + std::filesystem::path(tempfile()).filename().string();
        std::filesystem::create_directory(directory);
        std::filesystem::current_path(directory);
    }
    ~Filesystem() override {
        std::filesystem::current_path(previous);
        std::filesystem::remove_all(directory);
    }

    static void touch(const std::string& path) {
        // The ./ gives a bare name such as file a parent, the current directory, where it would
        // otherwise be an empty path.
        std::filesystem::create_directories(std::filesystem::path("./" + path).parent_path());
        std::ofstream file(path);
    }

    std::string previous, directory;
};

TEST_F(Filesystem, JoinsAtTheSeam) {
    // At most one separator is dropped at the seam, and a backslash counts as one: a// and //b
    // have four slashes between them and keep three.
    const char* const cases[][3] = {{"a", "b", "a/b"},   {"a/", "b", "a/b"},     {"a", "/b", "a/b"},
                                    {"a/", "/b", "a/b"}, {"a\\", "b", "a\\b"},   {"", "b", "b"},
                                    {"a", "", "a"},      {"a//", "//b", "a///b"}};
    for (const auto& [base, path, joined] : cases) EXPECT_EQ(fs::join(base, path), joined);
}

TEST_F(Filesystem, MakesDirectories) {
    EXPECT_TRUE(fs::createDirectories("x/y/z//"));
    EXPECT_TRUE(fs::createDirectories("x/y/z"));
    EXPECT_TRUE(fs::isDirectory("x/y/z"));
    touch("file");
    EXPECT_FALSE(fs::createDirectory("file"));
    EXPECT_FALSE(fs::createDirectories("file/below"));
    EXPECT_EQ(fs::canonical("x/../file"), directory + "/file");
    EXPECT_EQ(fs::canonical("no/../file"), "no/../file");

    // The setting has to live until getCacheDirectory has read it. The word disabled comes back as
    // it is, a path is created and gets a closing slash, and a file in the way gives an empty
    // string.
    const auto cacheDirectory = [](const char* value) {
        const Setting setting("KESTRIX_TEST", value);
        return fs::getCacheDirectory("sub", "KESTRIX_TEST");
    };
    EXPECT_EQ(cacheDirectory("disabled"), "disabled");
    EXPECT_EQ(cacheDirectory("new/cache"), "new/cache/");
    EXPECT_TRUE(fs::isDirectory("new/cache"));
    EXPECT_EQ(cacheDirectory("file"), "");
}

TEST_F(Filesystem, RemovingATreeStaysInside) {
    touch("outside/kept");
    touch("tree/a/b/file");
    touch("tree/\\file");  // a slash for paths, but not for the platform
    std::filesystem::create_symlink("../outside", "tree/link");
    std::filesystem::create_symlink("nowhere", "tree/dangling");
    std::filesystem::create_symlink("outside", "link");
    fs::remove_all("tree/");
    // With a closing slash the platform would follow the link to outside, but the link itself has
    // to go and its target stay.
    fs::remove_all("link/");
    fs::remove_all("missing");
    EXPECT_FALSE(fs::exists("tree"));
    EXPECT_FALSE(std::filesystem::is_symlink("link"));
    EXPECT_TRUE(fs::exists("outside/kept"));
}

TEST_F(Filesystem, Globs) {
    for (const char* path : {"d/a.png", "d/.png", "d/aXbYbZc", "d/sub.png/x.png", "d/sub.png/y"}) touch(path);
    std::filesystem::create_symlink("..", "d/sub.png/up.png");  // walked no second time
    std::filesystem::create_symlink("nowhere", "d/lost.png");
    // A directory is not listed even if its name matches, but a link to nowhere is. In a*b*c the
    // second star has to reach over the second b of aXbYbZc, and ? needs exactly one character.
    const struct {
        const char* pattern;
        bool recursive;
        Paths expected;
    } cases[] = {
        {"d/*.png", false, {"d/.png", "d/a.png", "d/lost.png"}},
        {"d/*.png", true, {"d/.png", "d/a.png", "d/lost.png", "d/sub.png/x.png"}},
        {"d/a.png", false, {"d/a.png"}},
        {"d/a*b*c", false, {"d/aXbYbZc"}},
        {"d/?.png", false, {"d/a.png"}},
        {"d/*b", false, {}},
        {"d/sub.png/", false, {"d/sub.png/x.png", "d/sub.png/y"}},
        {"*", true, {"./d/.png", "./d/a.png", "./d/aXbYbZc", "./d/lost.png", "./d/sub.png/x.png", "./d/sub.png/y"}},
    };
    for (const auto& c : cases) {
        Paths result{"old"};
        glob(c.pattern, result, c.recursive);
        EXPECT_EQ(result, c.expected) << c.pattern;
    }
    Paths result{"e"};
    fs::glob_relative("d", "s*", result, false, true);
    EXPECT_EQ(result, (Paths{"e", "sub.png"}));
    touch("odd/\\name");
    result = {"odd"};
    // The directory is an element of the vector that receives the names, so its text must survive
    // the vector's growth.
    fs::glob(result[0], "", result);
    EXPECT_EQ(result, (Paths{"odd", "odd/\\name"}));
    EXPECT_ERROR(-204, "could not open directory: missing", glob("missing/*.png", result));
}

TEST_F(Filesystem, TemporaryNamesAreFree) {
    const Setting setting("KESTRIX_TEMP_PATH", directory);
    const std::string path = tempfile("png");
    EXPECT_EQ(path.find(directory + "/__kestrix_temp."), 0u);
    EXPECT_EQ(path.substr(path.size() - 4), ".png");
    EXPECT_EQ(tempfile(".png").find("..png"), std::string::npos);
    EXPECT_TRUE(std::filesystem::is_empty(directory));
    const Setting missing("KESTRIX_TEMP_PATH", "missing");
    EXPECT_EQ(tempfile(), "");
    const Setting none("KESTRIX_TEMP_PATH", "");
    EXPECT_NE(tempfile(), "");
}

TEST_F(Filesystem, LocksKeepOtherProcessesOut) {
    EXPECT_ERROR(-215, "handle != -1", fs::FileLock("file"));
    touch("file");
    fs::FileLock lock("file");
    // Tries for the lock in a child, since ordinary fcntl locks of one process do not conflict
    // with each other. The zeroed region covers the whole file, F_SETLK fails at once without
    // waiting, and the exit code is 1 if the lock was granted.
    const auto othersMay = [](short access) {
        const pid_t child = fork();
        if (child == 0) {
            struct flock region = {};
            region.l_type = access;
            _exit(fcntl(open("file", O_RDWR), F_SETLK, &region) == 0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return WEXITSTATUS(status) == 1;
    };
    lock.lock();
    EXPECT_FALSE(othersMay(F_RDLCK));
    // Closing any descriptor of a file drops the process's ordinary fcntl locks on it, and this
    // one has to outlast that.
    close(open("file", O_RDONLY));
    if (fork() == 0) {
        lock.unlock();  // it has none yet
        _exit(0);
    }
    wait(nullptr);
    EXPECT_FALSE(othersMay(F_RDLCK)) << "lost to another handle or process";
    lock.unlock();
    lock.lock_shared();
    EXPECT_TRUE(othersMay(F_RDLCK));
    EXPECT_FALSE(othersMay(F_WRLCK));
    lock.unlock_shared();
    EXPECT_TRUE(othersMay(F_WRLCK));

    chmod("file", 0);
    // If lock throws, noexcept ends the child; otherwise the exception would climb into the test
    // runner and a second process would go on with the tests. Root passes file modes, so the child
    // first gives up that identity.
    const auto lockWithoutRights = [&]() noexcept {
        if (getuid() == 0 && setuid(65534) != 0) _exit(1);
        lock.lock();
        _exit(0);
    };
    const pid_t child = fork();
    if (child == 0) lockWithoutRights();
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "a process that may not open the file again";
}

TEST_F(Filesystem, FindsDataFiles) {
    for (const char* path :
         {"a/f", "b/f", "a/only", "h/data/g.test", "h/g.test", "h/models/g.test", "h/data/data-only"})
        touch(path);
    const auto find = [](const char* name) { return utils::findDataFile(name, false); };
    EXPECT_EQ(find("a/f"), "a/f");
    EXPECT_EQ(find("h/data"), "") << "a directory is no data file";
    EXPECT_EQ(find(""), "");
    const Paths paths{"a", "b"}, subDirectories{"data", "", "models"};
    // Later directories are searched first, so b wins over a.
    EXPECT_EQ(utils::findDataFile("f", nullptr, &paths, nullptr), "b/f");
    EXPECT_EQ(utils::findDataFile("only", nullptr, &paths, nullptr), "a/only");
    {
        const Setting hint("KESTRIX_DATA_PATH_HINT", "missing:h");
        EXPECT_EQ(find("g.test"), "h/g.test");
        EXPECT_EQ(find("data-only"), "h/data/data-only");
        EXPECT_EQ(utils::findDataFile("g.test", nullptr, nullptr, &subDirectories), "h/models/g.test");
    }
    EXPECT_EQ(find("added.test"), "");
    touch("later/added.test");
    utils::addDataSearchPath("later");
    EXPECT_EQ(find("added.test"), "later/added.test");
    EXPECT_ERROR(-2, "Kestrix: Can't find required data file: g.test", utils::findDataFile("g.test"));

    // The library knows where it was built, but the environment has the last word.
    const std::filesystem::path program = std::filesystem::canonical("/proc/self/exe");
    // The program's own directory and file name, which the current directory does not hold, so it
    // is found through the build location until KESTRIX_DATA_PATH takes its place.
    const std::string built = program.parent_path().filename() / program.filename();
    EXPECT_NE(find(built.c_str()), "");
    const Setting places("KESTRIX_DATA_PATH", "a:b");
    EXPECT_EQ(find("only"), "a/only");
    EXPECT_EQ(find(built.c_str()), "");
}

}  // namespace
}  // namespace kx
