/*
 * Checks per-thread storage, thread numbers, lazily made singletons and per-thread generators by
 * running one body in several threads at once and looking at the results after they have joined. A
 * shared count of live objects shows when per-thread data is made and destroyed. Two tests go
 * beyond threads: one forks while another thread keeps making and dropping containers, the other
 * loads a copy of the library, unloads it and looks for what it left behind.
 */
#include <dlfcn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <barrier>
#include <filesystem>
#include <thread>

#include "core/src/system/singleton.hpp"
#include "test.hpp"

namespace kx {
namespace {

// Runs `f(i)` in `count` threads that start together.
template <class F>
void inThreads(int count, F f) {
    // Without the barrier the first threads could be done before the last ones exist, and the
    // bodies would hardly overlap.
    std::barrier start(count);
    std::vector<std::thread> threads;
    for (int i = 0; i < count; i++)
        threads.emplace_back([&, i] {
            start.arrive_and_wait();
            f(i);
        });
    for (std::thread& t : threads) t.join();
}

struct Counted {
    Counted() { alive++; }
    ~Counted() { alive--; }
    int value = 0;
    inline static std::atomic<int> alive{0};
};

TEST(Tls, EachThreadHasItsOwn) {
    constexpr int threads = 8;
    TLSData<Counted> data;
    // The message is compared too, so an error with another text from the repeated release() or
    // from cleanup() fails the test.
    EXPECT_ERROR(-215, "key_ != -1 && \"Can't fetch data from terminated TLS container.\"", {
        TLSData<Counted> released;
        released.get();
        released.release();
        released.release();
        released.cleanup();
        released.get();
    });
    EXPECT_EQ(Counted::alive, 0);

    inThreads(threads, [&](int i) {
        for (int n = 0; n < 1000; n++) {
            // If a slot came back with old contents, these -1 values would show up in the sum
            // below.
            const TLSData<Counted> other;  // slots come and go meanwhile
            other.get()->value = -1;
            data.get()->value += i;
        }
    });
    std::vector<Counted*> values;
    data.gather(values);
    ASSERT_EQ(values.size(), size_t(threads));  // they outlive their threads
    int sum = 0;
    for (const Counted* c : values) sum += c->value;
    // Thread i adds i a thousand times: 1000 * (0 + 1 + ... + 7) = 28000.
    EXPECT_EQ(sum, 1000 * threads * (threads - 1) / 2);

    // This destroys the objects that `values` points to, so the sum has to be taken first. The
    // container stays usable: the next get() makes a fresh object.
    data.cleanup();
    EXPECT_EQ(Counted::alive, 0);
    EXPECT_EQ(data.get()->value, 0);

    TLSData<int> number;
    *number.get() = 7;
    number.cleanup();
    EXPECT_EQ(*number.get(), 0);
}

TEST(Tls, ThreadNumbersAreDistinct) {
    constexpr int threads = 8;
    std::vector<int> ids(threads);
    inThreads(threads, [&](int i) { ids[i] = utils::getThreadID(); });
    std::sort(ids.begin(), ids.end());
    for (int i = 1; i < threads; i++) EXPECT_EQ(ids[i], ids[0] + i);
}

// The threads of a process are missing in its children, whatever they were doing.
TEST(Tls, ForkedProcessesWaitForNobody) {
    std::atomic<bool> ended{false};
    // Keeps the storage busy, so that a fork is likely to fall in the middle of a change to it.
    std::thread busy([&] {
        while (!ended) TLSData<Counted>().get();
    });
    int failed = 0;
    for (int i = 0; i < 20 && !failed; i++) {
        const pid_t child = fork();
        if (child == 0) {
            // A child that waits for a thread it does not have is ended by the alarm, which makes
            // its status nonzero; _exit() leaves out the exit handlers inherited from the parent.
            alarm(10);
            TLSData<Counted>().get();
            _exit(0);
        }
        waitpid(child, &failed, 0);
    }
    ended = true;
    busy.join();
    EXPECT_EQ(failed, 0);
}

// A process has few keys for thread-local data, and may load and unload the library any number of times.
TEST(Tls, AnUnloadedLibraryHoldsNothing) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer allows no second copy of the library's variables";
#endif
    Dl_info library;
    if (!dladdr(reinterpret_cast<void*>(&utils::getThreadID), &library))
        GTEST_SKIP() << "the library is part of the program";
    // dlopen() of the same file would return the library already loaded, and dlclose() would then
    // unload nothing.
    const std::string copy = testing::TempDir() + "unloaded" + std::to_string(getpid()) + ".so";
    std::filesystem::copy_file(library.dli_fname, copy);
    // The key that would be handed out next. A key still held by the unloaded copy would change
    // the answer.
    const auto nextKey = [] {
        pthread_key_t key;
        pthread_key_create(&key, nullptr);
        pthread_key_delete(key);
        return key;
    };
    const pthread_key_t before = nextKey();
    void* const handle = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL);
    std::filesystem::remove(copy);
    ASSERT_TRUE(handle) << dlerror();
    EXPECT_EQ(reinterpret_cast<int (*)()>(dlsym(handle, "_ZN2kx5utils11getThreadIDEv"))(), 0);
    void* block;
    std::thread([&] {  // whose heap has no room for the block: it gets a mapping of its own
        block = reinterpret_cast<void* (*)(size_t)>(dlsym(handle, "_ZN2kx10fastMallocEm"))(64 << 20);
        reinterpret_cast<void (*)(void*)>(dlsym(handle, "_ZN2kx8fastFreeEPv"))(block);
    }).join();
    dlclose(handle);
    EXPECT_EQ(nextKey(), before);
    unsigned char resident;
    // mincore() wants the address of a page, so the low bits are cleared; it fails with -1 if the
    // page is not mapped.
    const uintptr_t page = reinterpret_cast<uintptr_t>(block) & -uintptr_t(sysconf(_SC_PAGESIZE));
    EXPECT_EQ(mincore(reinterpret_cast<void*>(page), 1, &resident), -1) << "a freed block is still there";
}

TEST(Tls, SingletonsAreMadeOnce) {
    struct Inner : Counted {};
    struct Outer : Counted {
        // Making an Outer asks for another singleton while the first is still under construction,
        // and other threads ask for that same Inner meanwhile.
        Inner& inner = lazySingleton<Inner>();
    };
    const int before = Counted::alive;
    inThreads(8, [&](int i) {
        if (i % 2)
            lazySingleton<Outer>();
        else
            lazySingleton<Inner>();
    });
    EXPECT_EQ(Counted::alive, before + 2);
}

TEST(Tls, GeneratorsStartAlike) {
    std::vector<unsigned> draws(4);
    inThreads(4, [&](int i) { draws[i] = theRNG().next(); });
    EXPECT_EQ(draws, std::vector<unsigned>(4, 130063606));
    setRNGSeed(-1);
    EXPECT_EQ(theRNG().state, ~0ull);
    // A seed of 0 must not end up as a state of 0.
    setRNGSeed(0);
    EXPECT_EQ(theRNG().state, 0xFFFFFFFFull);
}

}  // namespace
}  // namespace kx
