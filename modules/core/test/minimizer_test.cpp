/*
 * Runs ConjGradSolver on functions whose lowest points are known beforehand. Most of these
 * functions supply just a dimension count and a value, and leave the gradient to the base class. A
 * test typically wraps one in a Ptr, creates a solver with it and hands minimize a starting point.
 * That argument is input and output at once: the solver returns the lowest value and writes its
 * place over the start. The last test passes arguments that must be refused.
 */
#include <cmath>

#include "kestrix2/core/linear_algebra.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// A bowl whose lowest point is (0, 1, 2, ...), each direction steeper than the one before.
struct Bowl : MinProblemSolver::Function {
    int n;
    double steeper;
    explicit Bowl(int n_, double steeper_ = 1.5) : n(n_), steeper(steeper_) {}
    int dimensionCount() const override { return n; }
    double evaluate(const double* x) const override {
        // The sum starts at 3, so 3 is the value at the lowest point. With n = 4 the weights are
        // 1, 1.5, 2.25 and 3.375.
        double sum = 3, weight = 1;
        for (int i = 0; i < n; i++, weight *= steeper) sum += weight * (x[i] - i) * (x[i] - i);
        return sum;
    }
};

// Turns a plain function of one variable into a solver function. A lambda converts to the pointer
// only if it captures nothing.
struct Curve : MinProblemSolver::Function {
    double (*f)(double);
    explicit Curve(double (*f_)(double)) : f(f_) {}
    int dimensionCount() const override { return 1; }
    double evaluate(const double* x) const override { return f(*x); }
};

// The squared distances of a curve from that with a = 2 and another b.
struct Fit : MinProblemSolver::Function {
    double (*curve)(double a, double b, double x);
    double trueB;
    Fit(double (*curve_)(double, double, double), double trueB_) : curve(curve_), trueB(trueB_) {}
    int dimensionCount() const override { return 2; }
    double evaluate(const double* p) const override {
        double sum = 0;
        // At p = (2, trueB) each of the ten terms is 0, so the lowest value is exactly 0.
        for (int x = 1; x <= 10; x++) sum += std::pow(curve(p[0], p[1], x) - curve(2, trueB, x), 2);
        return sum;
    }
};

}  // namespace

TEST(ConjGradSolver, FindsTheLowestPoint) {
    const Ptr<ConjGradSolver> solver = ConjGradSolver::create(makePtr<Bowl>(4));
    Mat row(1, 4, KX_64F, 9), column(4, 1, KX_64F, -5);
    const uchar* const place = row.data;
    std::vector<double> vector(4);
    // The wrappers refer to the arrays, so each result lands in the caller's own memory; the
    // comparison with place fails if row got a new buffer.
    for (const _InputOutputArray& x : {_InputOutputArray(row), _InputOutputArray(column), _InputOutputArray(vector)}) {
        EXPECT_NEAR(solver->minimize(x), 3, 1e-9);
        for (int i = 0; i < 4; i++) EXPECT_NEAR(x.getMat().ptr<double>()[i], i, 1e-6);
    }
    EXPECT_EQ(row.data, place);
    // The last weight is 4.6^9, about 920,000 times the first, which makes the bowl a long, narrow
    // valley.
    Mat valley(1, 10, KX_64F, 0);
    EXPECT_NEAR(ConjGradSolver::create(makePtr<Bowl>(10, 4.6))->minimize(valley), 3, 1e-9);
}

// Whatever the slopes promise.
TEST(ConjGradSolver, NeverGoesUp) {
    // The third case starts at its lowest point, where the slope is 0. The last starts at 999.5 on
    // a slope of 1 and becomes x * x / 2 only within 1 of zero.
    const struct {
        double (*f)(double);
        double start, lowest;
    } cases[] = {
        {[](double x) { return std::cos(x); }, 0.5, -1},
        {[](double x) { return std::sqrt(1 + x * x); }, 3, 1},
        {[](double x) { return x - std::log(x); }, 1, 1},
        {[](double x) { return -std::exp(-x * x); }, 2, -1},
        {[](double x) { return std::max(std::abs(x) - 0.5, std::min(x * x / 2, 0.5)); }, 1000, 0},  // a straight slope
    };
    for (const auto& c : cases) {
        Mat x(1, 1, KX_64F, Scalar(c.start));
        const double found = ConjGradSolver::create(makePtr<Curve>(c.f))->minimize(x);
        EXPECT_NEAR(found, c.lowest, 1e-9);
        // The tolerance above would let a start at the lowest point drift up by 1e-9; this
        // comparison allows no rise at all.
        EXPECT_LE(found, c.f(c.start));
    }
}

// Too long a step leads to where they are huge.
TEST(ConjGradSolver, FitsExponentialsAndPowers) {
    // In the first case a step to b = 10 would already make the curve e^50 at x = 10.
    const struct {
        double (*curve)(double a, double b, double x);
        double trueB;
        Vec2d start;
    } cases[] = {
        {[](double a, double b, double x) { return a * std::exp(b * x / 2); }, -1, {1, 0.5}},
        {[](double a, double b, double x) { return a * std::exp(b * x / 10); }, 2, {5, 0}},
        {[](double a, double b, double x) { return a * std::pow(x / 2, b); }, -1, {2, 2.5}},
    };
    for (const auto& c : cases) {
        Vec2d found = c.start;
        EXPECT_NEAR(ConjGradSolver::create(makePtr<Fit>(c.curve, c.trueB))->minimize(found), 0, 1e-6);
        EXPECT_NEAR(norm(found - Vec2d(2, c.trueB)), 0, 1e-4);
    }
}

// A curve in nanometers, with a gradient of its own.
TEST(ConjGradSolver, FindsTinyPlaces) {
    // At the start of 3e-9 the slope is sinh(2) * 1e9, about 3.6e9, though the goal is just 2e-9
    // away. A step as long as the slope would overshoot by 18 orders of magnitude.
    struct Tiny : MinProblemSolver::Function {
        int dimensionCount() const override { return 1; }
        double evaluate(const double* x) const override { return std::cosh(*x * 1e9 - 1); }
        void getGradient(const double* x, double* gradient) override { *gradient = std::sinh(*x * 1e9 - 1) * 1e9; }
    };
    Mat x(1, 1, KX_64F, Scalar(3e-9));
    ConjGradSolver::create(makePtr<Tiny>())->minimize(x);
    EXPECT_NEAR(x.at<double>(0), 1e-9, 1e-13);
}

TEST(ConjGradSolver, Errors) {
    const Ptr<ConjGradSolver> solver = ConjGradSolver::create();
    Mat x(1, 4, KX_64F, 0);
    EXPECT_ERROR(-215, "_Function.empty()==false", solver->minimize(x));
    solver->setFunction(makePtr<Bowl>(3));
    EXPECT_ERROR(-215, "MIN(x_mat.rows,x_mat.cols)==1", solver->minimize(Mat(2, 2, KX_64F)));
    // Three elements fit Bowl(3), so the type is the sole mistake here; the next call has the
    // right type but four elements.
    EXPECT_ERROR(-215, "x_mat.type()==KX_64FC1", solver->minimize(Mat(1, 3, KX_32F)));
    EXPECT_ERROR(-215, "function_->dimensionCount() == static_cast<int>(x_mat.total())", solver->minimize(x));
    EXPECT_TRUE(same(x, Mat(1, 4, KX_64F, 0)));
    for (const TermCriteria& c : {TermCriteria(3, 10, 0), TermCriteria(2, 10, 0.1), TermCriteria(1, 0, 0)})
        EXPECT_ERROR(-215,
                     "(termcrit.type==(TermCriteria::MAX_ITER+TermCriteria::EPS) && termcrit.epsilon>0 && "
                     "termcrit.maxCount>0) || ((termcrit.type==TermCriteria::MAX_ITER) && termcrit.maxCount>0)",
                     solver->setTermCriteria(c));
    // Refused criteria must leave the earlier ones in place, here those the solver was created
    // with.
    EXPECT_EQ(solver->getTermCriteria().maxCount, 5000);
}
