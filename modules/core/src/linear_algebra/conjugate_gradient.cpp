// Minima of smooth functions along conjugate gradients.
//
// Along a line the solver looks for the place where the slope vanishes. Unless the function is convex that may be a
// maximum, or far away: where it is higher than before, a plain walk downhill takes its place.
#include <cmath>

#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/norm.hpp"

namespace kx {

double MinProblemSolver::Function::getGradientEps() const { return 1e-3; }

void MinProblemSolver::Function::getGradient(const double* x, double* grad) {
    const double h = getGradientEps();
    std::vector<double> point(x, x + dimensionCount());
    for (size_t i = 0; i < point.size(); i++) {
        const auto at = [&](double v) {
            point[i] = v;
            return evaluate(point.data());
        };
        const double above = at(x[i] + h), below = at(x[i] - h);
        grad[i] = (above - below) / (h + h);
        point[i] = x[i];
    }
}

namespace {

using Function = MinProblemSolver::Function;

// Moves the point p along a direction, a few times to where the slope would vanish if it were linear.
// (Its steps are rounded once, with the point; += would round them first.) Returns the value there, or NaN if there is
// no such place.
double minimizeAlong(const Mat& direction, Mat& p, Function& f) {
    Mat gradient(p.size(), KX_64F);
    const auto slope = [&] {
        f.getGradient(p.ptr<double>(), gradient.ptr<double>());
        return gradient.dot(direction);
    };
    double step = 0.1 / std::max(1., norm(direction));  // exponentials and powers explode further away
    for (int i = 0; i < 4; i++) {
        const double start = slope();
        if (!std::isfinite(start)) return NAN;
        p = p + step * direction;
        const double end = slope();
        if (start - end == 0) break;
        const double root = -step * start / (end - start);
        if (!std::isfinite(root)) return NAN;
        p = p + (root - step) * direction;
        step = -root;
    }
    return f.evaluate(p.ptr<double>());
}

// Goes down from the point p, where the function has a value: the step doubles as long as that leads lower, or else
// halves until it does. Returns the new value.
double descend(const Mat& direction, Mat& p, const Function& f, double value) {
    const Mat start = p.clone();
    const auto isLower = [&](double step) {
        const Mat point = start + step * direction;
        const double there = f.evaluate(point.ptr<double>());
        if (!(there < value && std::isfinite(there))) return false;
        value = there;
        point.copyTo(p);
        return true;
    };
    double step = 0.1;
    if (isLower(step))
        while (isLower(step *= 2)) continue;
    else
        while (step > 1e-20 && !isLower(step /= 2)) continue;
    return value;
}

class ConjGradSolverImpl final : public ConjGradSolver {
public:
    Ptr<Function> getFunction() const override { return function_; }
    void setFunction(const Ptr<Function>& f) override { function_ = f; }

    TermCriteria getTermCriteria() const override { return criteria_; }
    void setTermCriteria(const TermCriteria& c) override {
        const bool byEpsilon = c.type == TermCriteria::MAX_ITER + TermCriteria::EPS && c.epsilon > 0;
        KX_Check((byEpsilon || c.type == TermCriteria::MAX_ITER) && c.maxCount > 0,
                 "(termcrit.type==(TermCriteria::MAX_ITER+TermCriteria::EPS) && termcrit.epsilon>0 && "
                 "termcrit.maxCount>0) || ((termcrit.type==TermCriteria::MAX_ITER) && termcrit.maxCount>0)");
        criteria_ = c;
    }

    double minimize(InputOutputArray x) override;

private:
    Ptr<Function> function_;
    TermCriteria criteria_;
};

double ConjGradSolverImpl::minimize(InputOutputArray x) {
    Mat x_mat = x.getMat();
    KX_Check(function_, "_Function.empty()==false");
    KX_Check(std::min(x_mat.rows, x_mat.cols) == 1, "MIN(x_mat.rows,x_mat.cols)==1");
    KX_Check(x_mat.type() == KX_64FC1, "x_mat.type()==KX_64FC1");
    KX_Assert(function_->dimensionCount() == static_cast<int>(x_mat.total()));

    // A row is moved in place, a column only in the end.
    Mat p = x_mat.rows == 1 ? x_mat : Mat(x_mat.t());
    Mat residual(p.size(), KX_64F), previous(p.size(), KX_64F);
    const auto findDescent = [&] {
        function_->getGradient(p.ptr<double>(), residual.ptr<double>());
        residual = -residual;
    };
    findDescent();
    Mat direction = residual.clone();
    Mat best = p.clone();
    double value = function_->evaluate(p.ptr<double>());
    const double rounding = 1e-9 * std::abs(value);
    for (int i = 0, idle = 0; i < criteria_.maxCount; i++) {
        double found = minimizeAlong(direction, p, *function_);
        // Near the minimum, a few rounds may end higher by rounding until the gradient vanishes.
        idle = found < value ? 0 : idle + 1;
        if (idle > 3 || !(found <= value + 1e-9 * std::abs(value) + rounding)) {
            best.copyTo(p);
            findDescent();
            residual.copyTo(direction);
            found = descend(direction, p, *function_, value);
            if (!(found < value)) break;
            idle = 0;
        }
        if (found <= value) {
            value = found;
            p.copyTo(best);
        }
        swap(residual, previous);
        findDescent();
        const double length = norm(residual), square = length * length;
        if (criteria_.type & TermCriteria::EPS && length < criteria_.epsilon) break;
        // Gradients that aren't nearly orthogonal tell of another valley: there the search begins anew.
        const double common = residual.dot(previous), beta = (square - common) / previous.dot(previous);
        direction = residual + (std::abs(common) <= 0.2 * square && beta > 0 ? beta : 0) * direction;
    }
    best.copyTo(p);
    if (x_mat.rows > 1) transpose(p, x_mat);
    return function_->evaluate(p.ptr<double>());
}

}  // namespace

Ptr<ConjGradSolver> ConjGradSolver::create(const Ptr<Function>& f, TermCriteria criteria) {
    const Ptr<ConjGradSolver> solver = std::make_shared<ConjGradSolverImpl>();
    solver->setFunction(f);
    solver->setTermCriteria(criteria);
    return solver;
}

}  // namespace kx
