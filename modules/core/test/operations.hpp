// One strong test for every operation on arrays.
//
// A module lists its operations, each as the call that a user would write, with words in place of the arguments:
//
//     const Operation operations[] = {
//         CALL(add(in(), operand(), out(), mask(), depth())),
//         CALL(exp(in(floats), out())),
//         CALL(norm(in(), one(NORM_L1, NORM_L2), mask())),
//     };
//     TEST_OPERATIONS(Core, operations)
//
// The words draw arrays of one random shape and type, and numbers; now and then something that doesn't fit. Every call
// is then repeated with the same values in other places. Whatever was drawn,
// - the results are the same from views and from copies, into new outputs, into fitting ones and in place, where an
//   output is an input or a view that overlaps one;
// - inputs stay as they were, and nothing is written beside an output;
// - a refusal is a kx::Exception and changes nothing.
//
// What an operation doesn't promise is said by the word for its output. Calls that take more than one expression are
// written as a name and a lambda. A failure tells the arguments and how to make the call again. KESTRIX_CALL_SEED is
// the seed of the first call of each operation and KESTRIX_CALLS their number, to search for longer and elsewhere; a
// single call is described. KESTRIX_DIGESTS names a file for a digest of what each call gives: scripts/compare tells by
// it which operations change with the processor, the compiler or the version of the library.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <vector>

#include "test.hpp"

namespace kx::test {

using Depths = std::initializer_list<int>;
inline constexpr Depths integers = {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S}, floats = {KX_32F, KX_64F};

// Inputs. They have the shape and type of all others in the call, or one of the given depths.
const Mat& in(Depths depths = {});
Mat& inout(Depths depths = {});                             // which the call changes
const Mat& plane(Depths depths = {});                       // of one channel
const Mat& array(const std::vector<int>& sizes, int type);  // of its own shape and type
const std::vector<Mat>& ins();                              // one to four, some as for `merge`
std::vector<Mat>& inouts();
_InputArray operand();  // an array, perhaps of another depth, a scalar or a number
_InputArray mask();     // or none; outputs keep what it leaves out

// Outputs, and what they don't promise.
_InputOutputArray out();
std::vector<Mat>& outs();
_InputOutputArray apart();    // may not be an input
_InputOutputArray rounded();  // rounds a value by its place among the others
_InputOutputArray vector();   // likewise, and may be a row or a column

// Numbers.
int number(int first, int last);
double real();
Scalar scalar();
int depth();  // -1 or any
inline bool flag() { return number(0, 1) != 0; }
template <class T, class... More>
T one(T value, More... values) {
    const T list[] = {value, values...};
    return list[number(0, sizeof...(More))];
}

// What a call returns is a result like its outputs, and may be rounded like them.
void keepResult(const Mat& result);
void roundResult();
template <class T>
T rounded(const T& result) {
    roundResult();
    return result;
}

struct Operation {
    template <class F>
    Operation(const char* text_, F f, bool refuses_ = false)
        : text(text_), refuses(refuses_), run([f] {
              using Result = std::decay_t<decltype(f())>;
              if constexpr (std::is_void_v<Result>) {
                  f();
              } else if constexpr (std::is_arithmetic_v<Result>) {
                  keepResult(Mat(1, 1, KX_64F, Scalar(static_cast<double>(f()))));
              } else if constexpr (std::is_constructible_v<_InputArray, const Result&>) {
                  keepResult(_InputArray(f()).getMat().clone());
              } else {
                  const Result result = f();
                  keepResult(Mat(1, sizeof result, KX_8U, &result).clone());
              }
          }) {}

    std::string text;
    bool refuses;  // whatever the arguments
    std::function<void()> run;
};
std::ostream& operator<<(std::ostream& out, const Operation& operation);
std::string nameOf(const testing::TestParamInfo<Operation>& test);
#define CALL(...) ::kx::test::Operation(#__VA_ARGS__, [] { return __VA_ARGS__; })
#define REFUSED(...)       \
    ::kx::test::Operation( \
        #__VA_ARGS__, [] { return __VA_ARGS__; }, true)

class Operations : public testing::TestWithParam<Operation> {};
#define TEST_OPERATIONS(module, table) \
    INSTANTIATE_TEST_SUITE_P(module, Operations, testing::ValuesIn(table), ::kx::test::nameOf);

}  // namespace kx::test
