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
// is then repeated with the same values laid out in other ways. Whatever was drawn,
// - the result is the same from views and from copies, into a new output, into a fitting one and in place, where the
//   output is an input or a view that overlaps one;
// - inputs stay as they were, and nothing is written beside an output;
// - a refusal is a kx::Exception, changes no element and leaves every array usable.
//
// A failure tells the arguments and the seed of the call, with which KESTRIX_CALL_SEED lets the test begin.
// KESTRIX_CALLS is the number of calls of each operation.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <vector>

#include "test.hpp"

namespace kx::test {

using Depths = std::initializer_list<int>;
inline constexpr Depths floats = {KX_32F, KX_64F};

// Arrays. They have the shape and type of all others in the call, or one of the given depths.
const Mat& in(Depths depths = {});
Mat& inout(Depths depths = {});
const Mat& plane(Depths depths = {});                       // of one channel
const Mat& array(const std::vector<int>& sizes, int type);  // of its own shape and type
const std::vector<Mat>& ins();                              // a few
std::vector<Mat>& inouts();
_InputArray operand();  // an array, perhaps of another depth, or a scalar
_InputArray mask();     // or none

_InputOutputArray out();
_InputOutputArray apart();  // may not be an input

// An output, or what a call returns, that is rounded by where the values lie.
_InputOutputArray rounded();
_InputOutputArray vector();  // and may be a row or a column
void roundResult();
template <class T>
T rounded(const T& result) {
    roundResult();
    return result;
}
std::vector<Mat>& outs();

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

// What a call returned is a result like its outputs.
void keepResult(const Mat& result);

struct Operation {
    template <class F>
    Operation(const char* text_, F f)
        : text(text_), run([f] {
              using Result = decltype(f());
              if constexpr (std::is_void_v<Result>)
                  f();
              else if constexpr (std::is_arithmetic_v<Result>)
                  keepResult(Mat(1, 1, KX_64F, Scalar(static_cast<double>(f()))));
              else
                  keepResult(_InputArray(f()).getMat().clone());
          }) {}

    std::string name() const { return text.substr(0, text.find('(')); }
    friend std::ostream& operator<<(std::ostream& out, const Operation& o) { return out << o.text; }

    std::string text;
    std::function<void()> run;
};
#define CALL(...) ::kx::test::Operation(#__VA_ARGS__, [] { return __VA_ARGS__; })

class Operations : public testing::TestWithParam<Operation> {};
#define TEST_OPERATIONS(module, table)                                     \
    INSTANTIATE_TEST_SUITE_P(module, Operations, testing::ValuesIn(table), \
                             [](const auto& p) { return p.param.name() + "_" + std::to_string(p.index); });

}  // namespace kx::test
