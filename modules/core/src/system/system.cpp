// Process-wide state, and what the library knows about itself and the machine.
#include "core/src/system/system.hpp"

#include <pthread.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <string_view>
#include <utility>

#include "build_info.hpp"
#include "core/src/system/singleton.hpp"
#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/system.hpp"

// Where the platform has no log, a program may bring one.
extern "C" __attribute__((weak)) int __android_log_print(int priority, const char* tag, const char* fmt, ...);

namespace kx {

// The mutex is made on the first call, so initializers of other source files can lock it whatever
// order they run in. It is not deleted, since code that runs at exit may still lock it.
std::recursive_mutex& getInitializationMutex() {
    static auto* const mutex = new std::recursive_mutex;
    return *mutex;
}

// Makes the mutex while the library loads, if no initializer has asked for it earlier.
std::recursive_mutex* __initialization_mutex_initializer = &getInitializationMutex();
// Nothing is done before the fork: glibc 2.36 aborts if the library is unloaded by another thread meanwhile.
static const int watchedForks =
    pthread_atfork(nullptr, nullptr, [] { new (&getInitializationMutex()) std::recursive_mutex; });
bool __termination = false;
bool useOptimizedFlag = true;
bool dumpErrors = true;

bool writePlatformLog(int priority, const char* tag, const char* text) {
    // The symbol is weak, so its address is null when nothing in the process defines it.
    if (!__android_log_print) return false;
    // The text goes through "%s", so a percent sign in a message is not taken for a format.
    __android_log_print(priority, tag, "%s", text);
    return true;
}

namespace {

constexpr struct {
    int id;
    std::string_view name;
} featureNames[] = {
    {1, "MMX"},       {2, "SSE"},         {3, "SSE2"},      {4, "SSE3"},      {5, "SSSE3"},     {6, "SSE4.1"},
    {7, "SSE4.2"},    {8, "POPCNT"},      {9, "FP16"},      {10, "AVX"},      {11, "AVX2"},     {12, "FMA3"},
    {13, "AVX512F"},  {14, "AVX512BW"},   {15, "AVX512CD"}, {16, "AVX512DQ"}, {17, "AVX512ER"}, {18, "AVX512IFMA"},
    {19, "AVX512PF"}, {20, "AVX512VBMI"}, {21, "AVX512VL"}, {100, "NEON"},    {200, "VSX"},     {256, "AVX512-SKX"},
};

// Indexed by the ids of featureNames, of which the largest is 256. What isn't set while loading
// stays false.
bool supported[513];  // by the number of a feature

void disable(std::string_view name) {
    const char* complaint = "unknown CPU feature";
    for (const auto& feature : featureNames)
        if (feature.name == name) {
            // Clears the feature and is done if it was set. A known name whose entry is already
            // false falls through to the other complaint, so "NEON,NEON" disables it once and then
            // reports it as unavailable.
            if (std::exchange(supported[feature.id], false)) return;
            complaint = "unavailable CPU feature on the current platform";
        }
    std::fprintf(stderr, "KESTRIX: Trying to disable %s: '%.*s'.\n", complaint, static_cast<int>(name.size()),
                 name.data());
}

// What the environment decides while the library loads.
const bool loaded = [] {
    dumpErrors = lastingSetting(utils::getConfigurationParameterBool, "KESTRIX_DUMP_ERRORS", true);
    if (std::getenv("KESTRIX_DUMP_CONFIG"))
        std::fprintf(stderr, "\nKestrix build configuration is:\n%s\n", getBuildInformation().c_str());
    // Has to come before the list of disabled names is read, or that list would find nothing to
    // clear.
    supported[100] = supported[9] = true;  // every processor the library is built for has them
    const char* const disabled = std::getenv("KESTRIX_CPU_DISABLE");
    std::string_view names = disabled ? disabled : "";  // separated by ',' or ';'
    while (!names.empty()) {
        // Without a further separator, find_first_of gives npos and the rest of the text is the
        // last name. Empty names, as in "NEON,,FP16", are skipped.
        const size_t length = std::min(names.find_first_of(",;"), names.size());
        if (length > 0) disable(names.substr(0, length));
        // Drops the name and its separator. From "NEON;FP16" it removes 5 characters, then the
        // last 4: the limit matters there, because removing more than the view holds is undefined.
        names.remove_prefix(std::min(length + 1, names.size()));
    }
    return true;
}();

}  // namespace

bool checkHardwareSupport(int feature) {
    // The range is checked before the array is read, so unknown numbers are simply unsupported.
    // With optimization switched off, so is every feature.
    return useOptimized() && 0 <= feature && feature < static_cast<int>(std::size(supported)) && supported[feature];
}

std::string getHardwareFeatureName(int feature) {
    for (const auto& f : featureNames)
        if (f.id == feature) return std::string(f.name);
    return {};
}

std::string getCPUFeaturesLine() { return {}; }

void setUseOptimized(bool flag) {
    __atomic_store_n(&useOptimizedFlag, flag, __ATOMIC_SEQ_CST);
    zmp::setUseZMP(false);
}
bool useOptimized() { return __atomic_load_n(&useOptimizedFlag, __ATOMIC_SEQ_CST); }

int64 getTickCount() { return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count(); }
int64 getCPUTickCount() { return getTickCount(); }
double getTickFrequency() { return 1e9; }

std::string getVersionString() { return KX_VERSION; }
int getVersionMajor() { return KX_VERSION_MAJOR; }
int getVersionMinor() { return KX_VERSION_MINOR; }
int getVersionRevision() { return KX_VERSION_REVISION; }

const std::string& getBuildInformation() {
    // The singleton needs a type that can be made without arguments, hence a string that fills
    // itself.
    struct Text : std::string {
        Text() : std::string(BuildInformation) {}
    };
    return lazySingleton<Text>();
}

}  // namespace kx
