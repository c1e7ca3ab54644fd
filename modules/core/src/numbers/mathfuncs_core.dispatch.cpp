// The exported math functions on runs of values. One build of their code serves every processor, so each has one place
// to go.
#include "kestrix2/core/hal/mathfuncs.hpp"

namespace kx::hal {

// The qualified name is what reaches the kernel. A plain fastAtan32f in this body would find the
// function itself and recurse without end, and the same holds for the other functions that call
// cpu_baseline. y comes before x, and since both have the same type, a swap compiles unnoticed.
void fastAtan32f(const float* y, const float* x, float* dst, int n, bool angleInDegrees) {
    cpu_baseline::fastAtan32f(y, x, dst, n, angleInDegrees);
}
void fastAtan64f(const double* y, const double* x, double* dst, int n, bool angleInDegrees) {
    cpu_baseline::fastAtan64f(y, x, dst, n, angleInDegrees);
}
// Takes floats only and goes through fastAtan32f; callers with doubles name fastAtan64f.
void fastAtan2(const float* y, const float* x, float* dst, int n, bool angleInDegrees) {
    fastAtan32f(y, x, dst, n, angleInDegrees);
}

void magnitude32f(const float* x, const float* y, float* dst, int n) { cpu_baseline::magnitude32f(x, y, dst, n); }
void magnitude64f(const double* x, const double* y, double* dst, int n) { cpu_baseline::magnitude64f(x, y, dst, n); }
// The pointer types choose between this overload and the next. Float sources with a double dst
// match neither, so a mixed call fails to compile instead of converting.
void magnitude(const float* x, const float* y, float* dst, int n) { magnitude32f(x, y, dst, n); }
void magnitude(const double* x, const double* y, double* dst, int n) { magnitude64f(x, y, dst, n); }

void exp32f(const float* src, float* dst, int n) { cpu_baseline::exp32f(src, dst, n); }
void exp64f(const double* src, double* dst, int n) { cpu_baseline::exp64f(src, dst, n); }
void exp(const float* src, float* dst, int n) { exp32f(src, dst, n); }
void exp(const double* src, double* dst, int n) { exp64f(src, dst, n); }

void log32f(const float* src, float* dst, int n) { cpu_baseline::log32f(src, dst, n); }
void log64f(const double* src, double* dst, int n) { cpu_baseline::log64f(src, dst, n); }
void log(const float* src, float* dst, int n) { log32f(src, dst, n); }
void log(const double* src, double* dst, int n) { log64f(src, dst, n); }

void sqrt32f(const float* src, float* dst, int n) { cpu_baseline::sqrt32f(src, dst, n); }
void sqrt64f(const double* src, double* dst, int n) { cpu_baseline::sqrt64f(src, dst, n); }
// Within kx::hal this name hides a global sqrt of single numbers: an unqualified sqrt(2.0) in this
// namespace finds the array overloads and does not compile.
void sqrt(const float* src, float* dst, int n) { sqrt32f(src, dst, n); }
void sqrt(const double* src, double* dst, int n) { sqrt64f(src, dst, n); }

void invSqrt32f(const float* src, float* dst, int n) { cpu_baseline::invSqrt32f(src, dst, n); }
void invSqrt64f(const double* src, double* dst, int n) { cpu_baseline::invSqrt64f(src, dst, n); }
void invSqrt(const float* src, float* dst, int n) { invSqrt32f(src, dst, n); }
void invSqrt(const double* src, double* dst, int n) { invSqrt64f(src, dst, n); }

}  // namespace kx::hal
