// LSQR on a sub-matrix A(R, C) that is never formed: the products walk the rows R of A and test a mark for each entry.
#include "ZEPH/corelib/solvers/solver_lsqr.hpp"
#include "common/records.hpp"

template <>
void veldris::destroy(rs_info* rs) noexcept {
    discard(rs->col_marks);
    discard(rs->col_map);
    discard(rs->row_marks);
    discard(rs->row_lst);
    discard(rs->row_map);
    std::free(rs);
}

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/solver_lsqr_rs"};

struct SubMatrix {
    const smat& a;
    const rs_info& rs;

    // f(j, value) for the entries of its row i that stand in column `first` of A or beyond.
    template <class F>
    void for_each_in_row(Index i, int32_t first, F f) const {
        const Index row = rs.row_lst->p[i];
        for (Index k = a.ia[row]; k < a.ia[row + 1]; ++k)
            if (const Index j = a.ja[k]; int64_t(j) >= first && bit(*rs.col_marks, j)) f(rs.col_map->p[j], a.a[k]);
    }

    void require_storage() const {
        here.require(!a.sym, "! A->sym");
        here.require(!a.is_complex, "A->is_complex == 0");
    }
};

void multiply_sub(vec& y, const SubMatrix& sub, const vec& x, double alpha, double beta) {
    here.require(Index(sub.rs.col_cnt) == x.n, "rs->col_cnt == x->n");
    here.require(sub.rs.row_lst->n == y.n, "rs->row_lst->n == y->n");
    sub.require_storage();
    for (Index i = 0; i < y.n; ++i) {
        double sum = 0;
        sub.for_each_in_row(i, sub.rs.first_col, [&](Index j, double value) { sum += value * x.v[j]; });
        y.v[i] = beta == 0 ? alpha * sum : alpha * sum + beta * y.v[i];
    }
}

void multiply_sub_transposed(vec& y, const SubMatrix& sub, const vec& x, double alpha, double beta) {
    sub.require_storage();
    here.require(Index(sub.rs.col_cnt) == y.n, "rs->col_cnt == y->n");
    here.require(sub.rs.row_lst->n == x.n, "rs->row_lst->n == x->n");
    prepare_sum(y, beta);
    for (Index i = 0; i < x.n; ++i)
        sub.for_each_in_row(i, 0, [&, own = alpha * x.v[i]](Index j, double value) { y.v[j] += value * own; });
}

template <auto product>
vec* operator_entry(void* sub, const vec* x, vec* y, double alpha, double beta) {
    product(*y, *static_cast<const SubMatrix*>(sub), *x, alpha, beta);
    return y;
}

void require_operands(const smat* a, const vec* x, const char* function = __builtin_FUNCTION()) {
    here.require(a, "A != NULL", function);
    here.require(x, "x != NULL", function);
}

}  // namespace

rs_info* rs_info_new(uint32_t n) {
    Owned<rs_info> rs = new_record<rs_info>();
    rs->col_marks = new_bits(n).release();
    rs->col_map = new_perm(n).release();
    rs->row_marks = new_bits(n).release();
    rs->row_lst = new_perm(n).release();
    rs->row_map = new_perm(n).release();
    return rs.release();
}

void rs_info_free(rs_info* rs) { discard(rs); }
int rs_info_setup() { return 1; }

vec* smat_gemv_rs(const smat* A, const vec* x, vec* y, const rs_info* rs, double alpha, double beta) {
    require_operands(A, x);
    y = given_or_new(y, rs->row_lst->n, false);
    multiply_sub(*y, {*A, *rs}, *x, alpha, beta);
    return y;
}

vec* smat_gemv_trans_rs(const smat* A, const vec* x, vec* y, const rs_info* rs, double alpha, double beta) {
    require_operands(A, x);
    y = given_or_new(y, rs->col_cnt, false);
    multiply_sub_transposed(*y, {*A, *rs}, *x, alpha, beta);
    return y;
}

void lsqr_rs(const smat* A, int trans, vec* x, const vec* b, const LsqrOptions* param, LsqrResults* output,
             const rs_info* rs) {
    here.require(rs->row_lst->n == b->n, "rs->row_lst->n == b->n");
    here.require(Index(rs->col_cnt) == x->n, "rs->col_cnt == x->n");
    SubMatrix sub{*A, *rs};
    const linop op{A->m, A->n, &sub, "A(R, C)", operator_entry<multiply_sub>, operator_entry<multiply_sub_transposed>};
    LsqrWorkspace workspace;
    least_squares(op, trans, *x, *b, *param, *output, workspace);
}
