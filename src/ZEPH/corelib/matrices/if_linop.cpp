#include "ZEPH/corelib/matrices/if_linop.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/if_linop"};

vec* forward(vec* dst, const linop& op, const vec* x, double beta) {
    here.require(x, "x != NULL");
    return op.vecmul(op.data, x, given_or_new(dst, op.m, x->is_complex), 1, beta);
}

vec* backward(vec* dst, const linop& op, const vec* x, double beta) {
    here.require(x, "x != NULL");
    return op.vecmul_trans(op.data, x, given_or_new(dst, op.n, x->is_complex), 1, beta);
}

}  // namespace

void residual(vec& r, const linop& op, const vec& x, const vec& b) {
    here.require(op.m == x.n, "linop->m == x->n");
    here.require(op.m == b.n, "linop->m == b->n");
    const Owned<vec> own = r.v == x.v || r.v == b.v ? zeros_like(b) : nullptr;
    vec& product = own ? *own : r;
    multiply(product, op, x);  // b comes in last: among the terms of a large x it would vanish
    axpby(r, 1.0, b, -1.0, product);
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

vec* linop_vecmul(vec* dst, const linop* op, const vec* x) { return forward(dst, *op, x, 0); }
vec* linop_vecmul_trans(vec* dst, const linop* op, const vec* x) { return backward(dst, *op, x, 0); }
vec* linop_vecaddmul(vec* dst, const linop* op, const vec* x) { return forward(dst, *op, x, 1); }
vec* linop_vecaddmul_trans(vec* dst, const linop* op, const vec* x) { return backward(dst, *op, x, 1); }

vec* linop_calc_residual(vec* dst, const linop* op, const vec* x, const vec* b) {
    here.require(x, "x != NULL");
    here.require(b, "b != NULL");
    dst = given_or_new(dst, b->n, b->is_complex);
    residual(*dst, *op, *x, *b);
    return dst;
}
