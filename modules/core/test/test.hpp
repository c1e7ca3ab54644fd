// What the tests of all modules share.
#pragma once

#include <gtest/gtest.h>

#include "kestrix2/core.hpp"

namespace kx::test {

// Whether `f` raises this error; the message says what it did instead.
template <class F>
testing::AssertionResult raises(int code, const std::string& text, F f) {
    const ErrorHandler previous =
        redirectError([](int, const char*, const char*, const char*, int, void*) { return 0; });
    testing::AssertionResult result = testing::AssertionFailure() << "no error was raised";
    try {
        f();
    } catch (const Exception& e) {
        result = e.code == code && e.description == text
                     ? testing::AssertionSuccess()
                     : testing::AssertionFailure() << "raised (" << e.code << ") " << e.description;
    }
    redirectError(previous);
    return result;
}

}  // namespace kx::test

// EXPECT_ERROR(-215, "m.dims <= 2", trace(m));
#define EXPECT_ERROR(code, text, ...) EXPECT_TRUE(::kx::test::raises(code, text, [&] { __VA_ARGS__; }))
