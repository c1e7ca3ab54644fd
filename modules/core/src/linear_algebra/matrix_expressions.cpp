// Matrix expressions.
#include "kestrix2/core/expr.hpp"

namespace kx {

void detail::evaluate(const MatExpr& e, Mat& m, int type) {
    KX_Assert(e.op != nullptr);
    e.op->assign(e, m, type);
}

Size MatExpr::size() const { return op ? op->size(*this) : Size(); }
int MatExpr::type() const { return op ? op->type(*this) : -1; }

}  // namespace kx
