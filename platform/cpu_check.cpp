// Refuses, in one clear line, a processor that lacks the instructions the library was built for.
//
// Compiled for plain x86-64, and run before every other initialiser of the library: those may already use newer
// instructions.
#if defined __x86_64__

#include <unistd.h>

#include <cstdlib>
#include <cstring>

namespace {

__attribute__((constructor(101))) void checkProcessor() {
    __builtin_cpu_init();
    if (__builtin_cpu_supports(KESTRIX_X86_ARCH)) return;
    constexpr char message[] = "libSollarin.so: this processor lacks " KESTRIX_X86_ARCH
                               " instructions; rebuild Kestrix with a lower -DKESTRIX_X86_ARCH\n";
    if (write(STDERR_FILENO, message, std::strlen(message)) < 0) std::_Exit(EXIT_FAILURE);
    std::_Exit(EXIT_FAILURE);
}

}  // namespace

#endif
