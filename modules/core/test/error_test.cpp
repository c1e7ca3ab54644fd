/*
 * Tests how the library reports errors, writes its log and manages memory. This program defines
 * the Android log function itself, so that messages from the library end up in a string the tests
 * can compare. Error handlers, the log level and the reserved memory blocks are state of the whole
 * process, so tests that install a handler or change the level put it back at the end. The memory
 * tests look at alignment, reuse, use by several threads and the return of freed blocks to the
 * system.
 */
#include <malloc.h>

#include <atomic>
#include <cstdarg>
#include <fstream>
#include <functional>
#include <latch>
#include <thread>

#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/core_c.h"
#include "kestrix2/core/version.hpp"
#include "test.hpp"

namespace {

// The last line that reached the platform's log, which this program provides.
std::string& logged() {
    static std::string line;
    return line;
}

}  // namespace

// C linkage gives this the symbol that the library calls. Text beyond the buffer is cut off, and
// the parts are joined as priority|tag|text.
extern "C" int __android_log_print(int priority, const char* tag, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    char text[8192];
    std::vsnprintf(text, sizeof text, fmt, args);
    va_end(args);
    logged() = std::to_string(priority) + "|" + tag + "|" + text;
    std::fprintf(stderr, "%s\n", text);
    return 1;
}

namespace kx {
namespace {

// Returns a copy of the error that f raises. If there is none, the test is marked as failed and
// goes on with a blank one; exceptions of other types pass through.
Exception caught(const std::function<void()>& f) {
    try {
        f();
    } catch (const Exception& e) {
        return e;
    }
    ADD_FAILURE() << "no error was raised";
    return {};
}

TEST(Error, Text) {
    // A description of one line follows the code directly, while one with line breaks is quoted
    // line by line after the function. A trailing line break leaves an empty quoted line at the
    // end.
    const struct {
        int code;
        const char *description, *function, *text;
    } cases[] = {
        {-5, "bad size", "resize", "(-5:Bad argument) bad size in function 'resize'\n"},
        {-5, "bad size", "", "(-5:Bad argument) bad size\n"},
        {-215, "a\nb", "f", "(-215:Assertion failed) in function 'f'\n> a\n> b\n"},
        {-215, "a\nb\n", "f", "(-215:Assertion failed) in function 'f'\n> a\n> b\n> "},
        {-215, "a\nb", "", "(-215:Assertion failed) > a\n> b\n"},
        {-220, "x", "f", "(-220:Unknown error code -220) x in function 'f'\n"},
        {7, "x", "f", "(7:Unknown status code 7) x in function 'f'\n"},
    };
    for (const auto& c : cases) {
        const Exception e = caught([&] { kxError(c.code, c.function, c.description, "modules/x", 3); });
        EXPECT_EQ(e.what(), "Kestrix(" KX_VERSION ") modules/x:3: error: " + std::string(c.text));
    }
    // Null strings have to be accepted and the code still has to arrive.
    EXPECT_EQ(caught([] { kxError(-2, nullptr, nullptr, nullptr, 0); }).code, -2);
}

TEST(Error, NamesItsPlace) {
    // The assertion must stay on the very next line, or the expected number is wrong.
    const int line = __LINE__ + 1;
    const Exception e = caught([] { KX_Assert(1 + 1 == 3); });
    EXPECT_EQ(e.description, "1 + 1 == 3");
    // Inside a lambda the compiler names the function operator().
    EXPECT_EQ(e.function, "operator()");
    EXPECT_EQ(e.file, "modules/core/test/error_test");
    EXPECT_EQ(e.line, line);
    EXPECT_EQ(caught([] { kxGetDimSize(nullptr, 0); }).function, "kxGetDimSize");
}

TEST(Error, HandlerReplacesTheLog) {
    logged().clear();
    caught([] { error(-5, "a\nb", "", "x", 1); });
    // The configuration can switch the log off, so the expectation follows the same parameter.
    const bool writes = utils::getConfigurationParameterBool("KESTRIX_DUMP_ERRORS", true);
    EXPECT_EQ(logged(), writes ? "6|kx::error()|Kestrix(" KX_VERSION
                                 ") Error: Bad argument (> a\n> b\n) in unknown function, file x, line 1"
                               : "");

    logged().clear();
    std::string seen;
    // A lambda with captures would not convert to a handler, so the string travels through the
    // data pointer. With a handler set, the log has to stay empty.
    redirectError(
        [](int code, const char* function, const char* description, const char*, int, void* data) {
            *static_cast<std::string*>(data) = std::to_string(code) + function + description;
            return 0;
        },
        &seen);
    caught([] { error(-5, "bad", "", "x", 1); });
    EXPECT_EQ(seen, "-5bad");
    EXPECT_EQ(logged(), "");

    void* data = nullptr;
    // Removing the handler hands back the old one and its data. It is also needed because seen
    // ends with this test.
    EXPECT_NE(redirectError(nullptr, nullptr, &data), nullptr);
    EXPECT_EQ(data, &seen);
}

// Handlers that know their own data, while two threads change them.
template <int I>
int countStrayData(int, const char*, const char*, const char*, int, void* data);
std::atomic<int> strayData{0};
// Each handler's data is the address of its own slot, so the pair can be checked from both sides:
// the handler knows its slot, and the slot holds the handler. The declaration above is needed
// because array and function refer to each other.
ErrorHandler handlers[] = {countStrayData<0>, countStrayData<1>};
template <int I>
int countStrayData(int, const char*, const char*, const char*, int, void* data) {
    return strayData += data != &handlers[I];
}

TEST(Error, HandlersKeepTheirDataAcrossThreads) {
    // Installed before the threads start, so that the first exchange already returns data that can
    // be dereferenced.
    redirectError(handlers[0], &handlers[0]);
    std::latch start(2);
    const auto change = [&] {
        start.arrive_and_wait();
        for (int i = 0; i < 1000000; i++) {
            void* data;
            // Handler and data have to be swapped as one: if the other thread came between them,
            // the slot read below would hold a different handler.
            const ErrorHandler previous = redirectError(handlers[i % 2], &handlers[i % 2], &data);
            strayData += previous != *static_cast<ErrorHandler*>(data);
            if (i % 1000 == 0) caught([] { error(-5, "", "", "", 1); });
        }
    };
    std::thread other(change);
    change();
    other.join();
    redirectError(nullptr);
    EXPECT_EQ(strayData, 0);
}

TEST(Error, FormatsAnyLength) {
    const std::string word(5000, 'x');
    EXPECT_EQ(format("%s%d", word.c_str(), 7), word + "7");
    char untouched = 'u';
    // With a negative size nothing is written, but the length that 42 needs is still returned.
    EXPECT_EQ(kx_snprintf(&untouched, -1, "%d", 42), 2);
    EXPECT_EQ(untouched, 'u');
}

// The same log takes messages.
TEST(Logging, WritesWhatTheLevelAdmits) {
    using utils::logging::LogLevel;
    // Setting a level returns the one before, here the Warning that the last line of the test
    // restores.
    EXPECT_EQ(utils::logging::setLogLevel(LogLevel::Error), LogLevel::Warning);
    logged().clear();
    // The message must not even be evaluated below the level, or ADD_FAILURE would run.
    KX_Log(Warning, (ADD_FAILURE(), "built in vain"));
    EXPECT_EQ(logged(), "");
    KX_Log(Error, "text");
    EXPECT_EQ(logged(), format("6|Kestrix/" KX_VERSION "|[ERROR:%d] text\n", utils::getThreadID()));
    EXPECT_EQ(utils::logging::setLogLevel(LogLevel::Verbose), LogLevel::Error);
    KX_Log(Verbose, "bare");
    EXPECT_EQ(logged(), "2|Kestrix/" KX_VERSION "|bare\n");
    utils::logging::setLogLevel(LogLevel::Warning);
}

TEST(Memory, AlignedBlocks) {
    for (size_t size : {0, 1, 100, 100000}) {
        // A size of 0 has to give an aligned block too, and kxFree_ has to accept what fastMalloc
        // returns.
        char* const block = static_cast<char*>(fastMalloc(size));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
        std::memset(block, 1, size);
        kxFree_(block);
    }
    fastFree(nullptr);
    EXPECT_ERROR(-4, "Failed to allocate 18446744073709551615 bytes", fastMalloc(SIZE_MAX));
}

void freeReserved() { Mat::getDefaultAllocator()->getBufferPoolController()->freeAllReservedBuffers(); }

TEST(Memory, LargeBlocksComeBack) {
    void* const block = fastMalloc(1 << 20);
    fastFree(block);
    // The 900 KiB fit into the 1 MiB block just freed, which is expected to be handed out again.
    void* const next = fastMalloc(900 << 10);
#ifndef __SANITIZE_ADDRESS__
    EXPECT_EQ(next, block);
#endif
    fastFree(next);

    // Each has one owner at a time, and all the room that was asked for.
    const auto work = [](int name) {
        RNG rng(name);
        std::pair<int*, size_t> blocks[8] = {};
        for (int i = 0; i < 300; i++) {
            // Empties the reserve while other threads are taking from it and returning to it.
            if (i % 100 == 0) freeReserved();
            auto& [p, size] = blocks[rng.uniform(0, 8)];
            // The first, middle and last numbers still hold the owner's name unless another thread
            // was given overlapping memory.
            EXPECT_TRUE(!p || (p[0] == name && p[size / 2] == name && p[size - 1] == name));
            fastFree(p);
            // From 1000 up to 8192000 numbers, and the next line adds less than that again, so
            // sizes between the powers occur too.
            size = size_t(1000) << rng.uniform(0, 14);
            size += rng.uniform(0, int(size));
            p = static_cast<int*>(fastMalloc(size * sizeof(int)));
            p[0] = p[size / 2] = p[size - 1] = name;
        }
        for (auto& [p, size] : blocks) fastFree(p);
    };
    std::thread others[] = {std::thread(work, 1), std::thread(work, 2)};
    work(3);
    for (std::thread& t : others) t.join();
}

#if defined __GLIBC__ && !defined __SANITIZE_ADDRESS__
TEST(Memory, ThreadsInEachOthersWayKeepFewBlocks) {
    const auto used = [] {
        // Sums what glibc counts as in use on the heap and in separately mapped blocks.
        const auto m = mallinfo2();
        return static_cast<int64>(m.uordblks + m.hblkhd);
    };
    const auto work = [] {
        // Six sizes in turn, from 64 KiB to 2 MiB, one of each making just under 4 MiB. Blocks
        // kept for reuse may therefore not pile up with the number of rounds.
        for (int i = 0; i < 500000; i++) fastFree(fastMalloc(size_t(64 << 10) << i % 6));
    };
    const int64 before = used();
    std::thread others[] = {std::thread(work), std::thread(work), std::thread(work)};
    work();
    for (std::thread& t : others) t.join();
    EXPECT_LT(used() - before, 48 << 20);
}

// Also those between blocks in use, which malloc would keep once it has seen larger ones come and go.
TEST(Memory, FreedBlocksGoBackToTheSystem) {
    // Freeing a large mapped block makes glibc raise its threshold for mapping, so that later
    // blocks of 1 MB would come from the heap. The reserve is emptied so that the block really is
    // freed.
    fastFree(fastMalloc(20 << 20));
    freeReserved();
    const auto resident = [] {
        int64 all, used;
        // The second number is the resident size in pages.
        std::ifstream("/proc/self/statm") >> all >> used;
        return used * sysconf(_SC_PAGESIZE);
    };
    std::vector<Mat> large, small;
    for (int i = 0; i < 50; i++) {
        // Filling the pages makes them resident, 50 MB in total. The small arrays in between stay
        // alive, so that the heap could not simply shrink from its end.
        large.emplace_back(1000, 1000, KX_8U, Scalar(1));
        small.emplace_back(1, 1000, KX_8U);
    }
    const int64 before = resident();
    large.clear();
    freeReserved();
    // At least 40 MiB of the 50 MB must be gone, which leaves room for other changes in the
    // process.
    EXPECT_LT(resident(), before - (40 << 20));
}
#endif

}  // namespace
}  // namespace kx
