/*
 * Collects the benchmark groups, picks operations by name and prints the time of each beside that
 * of a memcpy. Groups register themselves during static initialisation; main then stores the
 * wanted name parts and runs the groups, whose bodies come back here through measureBatch.
 */
#include "bench.hpp"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <string_view>
#include <vector>

namespace kx::bench {
namespace {

struct Entry {
    const char* name;
    void (*run)();
};

// A local static is built on first use, so a Group constructor in another source file can register
// before this file's own globals are initialised.
std::vector<Entry>& groups() {
    static std::vector<Entry> all;
    return all;
}

std::vector<std::string_view> selected;  // parts of names; empty selects everything

using Clock = std::chrono::steady_clock;

// One side of a comparison: its fastest turn so far, in nanoseconds a call.
class Contestant {
public:
    // Doubles the batch until it lasts 50 microseconds: a call of 100 ns ends at 512 calls, a call
    // of 1 ms stays at one.
    explicit Contestant(const Batch& batch) : batch_(batch) {
        while (time() < 50e3) calls_ *= 2;  // long enough for the clock
    }

    void takeTurn() {
        batch_(1);  // brings its data back into the cache
        best = std::min(best, time() / calls_);
    }

    double best = std::numeric_limits<double>::infinity();

private:
    double time() const {
        const auto start = Clock::now();
        batch_(calls_);
        return std::chrono::duration<double, std::nano>(Clock::now() - start).count();
    }

    // Only a reference, so the batch must outlive the contestant.
    const Batch& batch_;
    int calls_ = 1;
};

}  // namespace

Group::Group(const char* name, void (*run)()) { groups().push_back({name, run}); }

void measureBatch(const std::string& name, std::size_t movedBytes, const Batch& batch) {
    const auto matches = [&](std::string_view part) { return name.find(part) != std::string::npos; };
    // The test for empty is needed: none_of is true for an empty list and would skip everything.
    if (!selected.empty() && std::none_of(selected.begin(), selected.end(), matches)) return;

    const std::size_t size = movedBytes / 2;
    constexpr std::size_t page = 4096;
    // Rounds up to whole pages, as aligned_alloc wants a multiple of the alignment, and adds a
    // page to exact multiples: 393216 bytes, 96 pages, get 97. Even a size of 0 gets one page.
    const std::size_t room = (size / page + 1) * page;
    const std::unique_ptr<char, decltype(&std::free)> memory(static_cast<char*>(std::aligned_alloc(page, 2 * room)),
                                                             &std::free);
    // Touches every page beforehand, so that the yardstick doesn't pay for first use.
    std::memset(memory.get(), 1, 2 * room);
    const Batch copy = repeated([from = memory.get(), to = memory.get() + room, size] { std::memcpy(to, from, size); });

    // The constructors find their batch sizes here, before the 200 ms start to count.
    Contestant operation(batch), yardstick(copy);
    const auto end = Clock::now() + std::chrono::milliseconds(200);
    for (int turn = 0; turn < 5 || Clock::now() < end; turn++) {
        operation.takeTurn();
        yardstick.takeTurn();
    }
    std::printf("%-56s %14.1f %10.2f\n", name.c_str(), operation.best, operation.best / yardstick.best);
    std::fflush(stdout);
}

}  // namespace kx::bench

// Arguments are parts of operation names to measure; none measures everything.
int main(int argc, char** argv) {
    using namespace kx::bench;
    selected.assign(argv + 1, argv + argc);
    std::printf("%-56s %14s %10s\n", "operation", "ns", "x memcpy");
    for (const Entry& group : groups()) group.run();
}
