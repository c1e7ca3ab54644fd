/*
 * Checks the settings read from the environment, the processor features, and the trace nodes,
 * clock and parallel loops of the library. Several expected values are fixed, such as two default
 * threads and NEON as a feature, so they hold only for the platform these tests are meant for.
 * Optimization is a global switch that is turned off and must be turned on again before the test
 * ends.
 */
#include <cstdlib>
#include <fstream>

#include "kestrix2/core/core_c.h"
#include "setting.hpp"
#include "test.hpp"

namespace kx {
namespace {

using test::Setting;

TEST(Configuration, Values) {
    const char* const name = "KESTRIX_TEST";
    const auto size = [&](const char* value) {
        const Setting setting(name, value);
        return utils::getConfigurationParameterSizeT(name, 7);
    };
    EXPECT_EQ(utils::getConfigurationParameterSizeT(name, 7), 7u);
    EXPECT_EQ(size(""), 0u);
    EXPECT_EQ(size("16"), 16u);
    EXPECT_EQ(size("16kb"), 16384u);
    // This is 2^32 bytes, so the size must be computed in 64 bits.
    EXPECT_EQ(size("4096MB"), 4096ull << 20);
    // The last two are both 2^64: one is too large as written, the other only after 2^44 is
    // multiplied by 2^20. A space, a sign, a missing number and the unit GB are refused too.
    for (const char* bad : {"16 MB", "1GB", "-1", "mB", "18446744073709551616", "17592186044416MB"})
        EXPECT_ERROR(-5, std::string("Invalid value for parameter KESTRIX_TEST: ") + bad, size(bad));

    const auto flag = [&](const char* value) {
        const Setting setting(name, value);
        return utils::getConfigurationParameterBool(name, false);
    };
    EXPECT_TRUE(flag("TRUE"));
    EXPECT_FALSE(flag("0"));
    // TRUE is accepted, but not every mix of upper and lower case.
    EXPECT_ERROR(-5, "Invalid value for parameter KESTRIX_TEST: tRUE", flag("tRUE"));

    const Setting setting(name, ":/a::/b:");
    // Empty parts between the colons are dropped.
    EXPECT_EQ(utils::getConfigurationParameterPaths(name), (std::vector<std::string>{"/a", "/b"}));
}

// Also run by itself with KESTRIX_CPU_DISABLE=FP16 and malformed settings, none of which may fail a call or keep the
// library from loading.
TEST(System, Features) {
    const bool halfPrecision = !std::getenv("KESTRIX_CPU_DISABLE");
    // The loop goes past both ends of the range, so ids out of bounds must answer false.
    for (int id = -1; id <= 513; id++)
        EXPECT_EQ(checkHardwareSupport(id), id == 100 || (id == 9 && halfPrecision)) << id;
    // The call returns the previous state, so this gives 1 and the next call 0.
    EXPECT_EQ(kxUseOptimized(0), 1);
    EXPECT_FALSE(checkHardwareSupport(100));
    EXPECT_EQ(kxUseOptimized(1), 0);
    EXPECT_TRUE(checkHardwareSupport(100));
    EXPECT_EQ(getHardwareFeatureName(100), "NEON");
    EXPECT_EQ(getHardwareFeatureName(0), "");
    for (int call = 0; call < 2; call++) EXPECT_EQ(defaultNumberOfThreads(), 2);
}

TEST(Trace, NodesCompareAsCallSites) {
    using instr::NodeData;
    // Two arrays with equal text have different addresses. Nodes compare the file by address, so
    // these count as different places.
    const char file[] = "f", sameText[] = "f";
    int a, b;
    EXPECT_TRUE(NodeData("n", file, 1, &a) == NodeData("n", file, 1, &b));
    EXPECT_FALSE(NodeData("n", file, 1, &a, true) == NodeData("n", file, 1, &b));
    EXPECT_FALSE(NodeData("n", file, 1) == NodeData("n", sameText, 1));
    const NodeData node("n", file, 1), copy = node;
    EXPECT_TRUE(copy == node);
    // A copy is equal to its source but must have its own counters.
    EXPECT_NE(copy.threadTicks.get(), node.threadTicks.get());
}

TEST(System, TicksAreNanoseconds) {
    const int64 start = getTickCount();
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const int64 end = kxGetTickCount();
    // Seconds times frequency plus nanoseconds is a tick count only if a tick is one nanosecond,
    // and the reading must lie between the two others.
    EXPECT_LE(start, now.tv_sec * int64(getTickFrequency()) + now.tv_nsec);
    EXPECT_GE(end, now.tv_sec * int64(getTickFrequency()) + now.tv_nsec);
}

TEST(Parallel, RunsTheWholeRangeOnce) {
    struct Body : ParallelLoopBody {
        void operator()(const Range& range) const override { seen.push_back(range); }
        // The operator is const, so the list must be mutable. It has no lock, which is fine only
        // while the body runs in one thread.
        mutable std::vector<Range> seen;
    } body;
    parallel_for_(Range(5, 5), body);
    parallel_for_(Range(0, 1), body, 1000);
    parallel_for_(Range(3, 1), body);
    parallel_for_(Range(2, 9), [&](const Range& range) { body(range); });
    // The empty range 5 to 5 causes no call, 1000 stripes don't split the range, and the reversed
    // one is passed on as it is.
    EXPECT_EQ(body.seen, (std::vector<Range>{{0, 1}, {3, 1}, {2, 9}}));
}

TEST(Parallel, CountsProcessors) {
    int last = 0;
    char end = 0;
    std::string line;
    std::getline(std::ifstream("/sys/devices/system/cpu/possible"), line);
    // A line "0-7" means 8 processors. The extra %c catches anything after the number, as in
    // "0-3,5", and then only the lower bound is checked.
    if (std::sscanf(line.c_str(), "0-%d%c", &last, &end) == 1)
        EXPECT_EQ(getNumberOfCPUs(), last + 1);
    else
        EXPECT_GE(getNumberOfCPUs(), 1);
}

}  // namespace
}  // namespace kx
