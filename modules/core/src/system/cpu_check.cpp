// Refuses, in one clear line, a processor that lacks the instructions the library was built for.
//
// Compiled for plain x86-64, and run before every other initialiser of the library: those may already use newer
// instructions. So may inline functions, of which the linker keeps any file's copy: none is called here.
#if defined __x86_64__

#include <unistd.h>

#include <cstdlib>
#include <string_view>

namespace {

constexpr std::string_view level = KESTRIX_X86_ARCH;
constexpr bool v2 = level >= "x86-64-v2", v3 = level >= "x86-64-v3", v4 = level >= "x86-64-v4";

__attribute__((constructor(101))) void checkProcessor() {
    __builtin_cpu_init();
    if ((!v2 || __builtin_cpu_supports("sse4.2")) &&
        (!v3 || (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2") && __builtin_cpu_supports("fma"))) &&
        (!v4 || __builtin_cpu_supports("avx512vl")))
        return;
    constexpr char message[] = "libSollarin.so: this processor lacks " KESTRIX_X86_ARCH
                               " instructions; rebuild Kestrix with a lower -DKESTRIX_X86_ARCH\n";
    if (write(STDERR_FILENO, message, sizeof message - 1) < 0) std::_Exit(EXIT_FAILURE);
    std::_Exit(EXIT_FAILURE);
}

}  // namespace

#endif
