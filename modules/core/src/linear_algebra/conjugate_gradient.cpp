// Minima of smooth functions along conjugate gradients.
//
// Along a line the solver looks for the place where the slope vanishes. Unless the function is convex that may be a
// maximum, or far away: where it is higher than before, a plain walk downhill takes its place.
#include <algorithm>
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

// Moves the point p along a direction, a few times to where the slope would vanish if it were linear. It stays where
// the slope doesn't change. (Its steps are rounded once, with the point; += would round them first.)
void minimizeAlong(const Mat& direction, Mat& p, Function& f) {
    Mat gradient(p.size(), KX_64F);
    const auto slope = [&](const Mat& point) {
        f.getGradient(point.ptr<double>(), gradient.ptr<double>());
        return gradient.dot(direction);
    };
    double step = 0.1 / std::max(1., norm(direction));  // exponentials and powers explode further away
    for (int i = 0; i < 4; i++) {
        const double start = slope(p), end = slope(p + step * direction), root = step * start / (start - end);
        if (!std::isfinite(root)) return;
        p = p + root * direction;
        step = -root;
    }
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
    double value = function_->evaluate(p.ptr<double>());
    for (int i = 0; i < criteria_.maxCount; i++) {
        const Mat last = p.clone();
        minimizeAlong(direction, p, *function_);
        double found = function_->evaluate(p.ptr<double>());
        if (!(found < value)) {
            last.copyTo(p);
            residual.copyTo(direction);
            found = descend(direction, p, *function_, value);
            // Steps so much shorter than those of numerical gradients follow their errors, unless all is as small.
            if (!(found < value) || norm(p, last) < 1e-6 * std::min(function_->getGradientEps(), norm(p))) break;
        }
        value = found;
        swap(residual, previous);
        findDescent();
        const double length = norm(residual), square = length * length;
        if (criteria_.type & TermCriteria::EPS && length < criteria_.epsilon) break;
        // Gradients that aren't nearly orthogonal tell of another valley: there the search begins anew.
        const double common = residual.dot(previous), beta = (square - common) / previous.dot(previous);
        direction = residual + (std::abs(common) <= 0.2 * square && beta > 0 ? beta : 0) * direction;
    }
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
