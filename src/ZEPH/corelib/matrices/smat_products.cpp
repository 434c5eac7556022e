// Products of a sparse matrix. Where each row of the result is a sum of its own (A x with general storage, A B), rows
// are computed in parallel. A' x and symmetric storage add into other rows, and stay on one thread unless the matrix
// has been cut into bands.
#include "ZEPH/corelib/matrices/row_products.hpp"
#include "ZEPH/corelib/matrices/smat.hpp"
#include "common/export.hpp"

namespace veldris::zeph {
namespace {

constexpr const Source& here = smat_source;

// y = alpha A x + beta y
template <class V>
void multiply_rows(Csr<V> a, const V* x, V* y, double alpha, double beta) {
    for_each_row_product(a, x, [=](Index i, V sum) { y[i] = beta == 0 ? alpha * sum : beta * y[i] + alpha * sum; });
}

// y += alpha A x from the upper triangle, and y += alpha A' x otherwise: the terms of rows `begin` to `end` - 1 that go
// to places j of y with ours(j).
template <class V, class Sum, class Ours>
void scatter_rows(Csr<V> a, const V* x, Sum* y, double alpha, Index begin, Index end, Ours ours) {
    const auto pass = [&](auto symmetric) {
        for (Index i = begin; i < end; ++i) {
            const V own = alpha * x[i];
            Sum sum{};
            for (size_t k = a.starts[i], last = a.starts[i + 1]; k < last; ++k) {
                const Index j = a.columns[k];
                const V value = a.values[k];
                if (symmetric) add_product(sum, value, x[j]);
                if (!(symmetric && j == i) && ours(j)) add_product(y[j], value, own);
            }
            if (symmetric) y[i] += alpha * sum;
        }
    };
    a.symmetric ? pass(std::true_type()) : pass(std::false_type());
}

// Each thread sums one band of y, from all rows in their order: the bits are those of one thread.
template <class V, class Sum>
void scatter_by_bands(Csr<V> a, const V* x, Sum* y, double alpha, const Bands& bands) {
    for_each_piece(bands.size(), bands.size(), 1, [&](size_t to, size_t) {
        summing<Sum>([&] {
            for (size_t from = 0; from < bands.size(); ++from) {
                const Band& band = bands[from];
                if (from == to) scatter_rows(a, x, y, alpha, band.begin, band.end, band.holder());
                for (const auto [i, k] : band.leaving[to]) add_product(y[a.columns[k]], a.values[k], alpha * x[i]);
            }
        });
    });
}

template <class V, class Sum>
void scatter(Csr<V> a, const V* x, Sum* y, double alpha, const Bands& bands) {
    if (bands.empty())
        summing<Sum>([&] { scatter_rows(a, x, y, alpha, 0, a.rows, [](Index) { return true; }); });
    else
        scatter_by_bands(a, x, y, alpha, bands);
}

void apply(vec& y, const smat& matrix, bool transposed, const vec& x, double alpha, double beta, const Bands& bands) {
    here.require((transposed ? matrix.m : matrix.n) == x.n, transposed ? "A->m == x->n" : "A->n == x->n");
    here.require((transposed ? matrix.n : matrix.m) == y.n, transposed ? "A->n == y->n" : "A->m == y->n");
    here.require(!x.is_complex == !matrix.is_complex, "A->is_complex == x->is_complex");
    here.require(!y.is_complex == !matrix.is_complex, "A->is_complex == y->is_complex");
    here.require(!matrix.sym || matrix.m == matrix.n, "A->sym == 0 || A->m == A->n");
    const Owned<vec> saved = x.v == y.v ? copy(x) : nullptr;
    visit(matrix, [&]<class V>(Csr<V> a) {
        const V* in = entries<V>(saved ? *saved : x).data();
        V* out = entries<V>(y).data();
        if (!a.symmetric && !transposed) return multiply_rows(a, in, out, alpha, beta);
        prepare_sum(y, beta);
        scatter(a, in, out, alpha, bands);
    });
}

// Bands with equal numbers of entries.
Bands cut_into_bands(Csr<NoValue> a, int count) {
    Bands bands(count);
    for (int b = 1; b < count; ++b) {
        const uint64_t entries_before = uint64_t(a.entries()) * b / count;
        bands[b].begin = bands[b - 1].end = std::lower_bound(a.starts, a.starts + a.rows, entries_before) - a.starts;
    }
    bands.back().end = a.rows;
    for_each_piece(count, count, 1, [&](size_t from, size_t) {
        Band& band = bands[from];
        const auto holds = band.holder();
        band.leaving.resize(count);
        for (Index i = band.begin; i < band.end; ++i)
            for (Index k : a.row(i)) {
                if (holds(a.columns[k])) continue;
                const size_t to = std::ranges::upper_bound(bands, a.columns[k], {}, &Band::end) - bands.begin();
                band.leaving[to].push_back({i, k});
            }
    });
    return bands;
}

// A B in two passes over the rows: the first counts, so that the second knows where each row goes.
template <class V>
class SparseProduct {
public:
    SparseProduct(Csr<V> a, Csr<V> b, ColumnOrder order) : a_(a), b_(b), order_(order) {
        uint64_t work = 0;
        a.for_each([&](Index, Index j, Index) { work += b.length(j); });
        piece_ = piece_of_rows(a.rows, work);
        // Each thread has an accumulator for every column, which has to be worth its clearing.
        threads_ = int(std::clamp<uint64_t>(work / (uint64_t(b.cols) + 1), 1, threads_for(work)));
        accumulators_.resize(size_t(threads_) * b.cols);
    }

    NewCsr compute() {
        NewCsr result = empty_csr(a_.rows, b_.cols, false, is_complex<V>);
        Index* starts = result->ia;
        for_each_row([&](Index i, Accumulator* accumulators) { starts[i + 1] = count_row(i, accumulators); });
        for (Index i = 0; i < a_.rows; ++i) starts[i + 1] = checked_count(uint64_t(starts[i]) + starts[i + 1]);
        set_room(*result, starts[a_.rows], true);
        std::ranges::fill(accumulators_, Accumulator());
        for_each_row([&](Index i, Accumulator* accumulators) { fill_row(view<V>(*result), i, accumulators); });
        return result;
    }

private:
    struct Accumulator {
        Index row = Csr<V>::absent;  // the last row that reached this column
        V sum = 0;
    };

    template <class Body>
    void for_each_row(Body body) {
        std::atomic<int64_t> next{0};
        in_parallel(threads_, [&](int thread) {
            Accumulator* accumulators = accumulators_.data() + size_t(thread) * b_.cols;
            for (int64_t begin; (begin = next.fetch_add(piece_, std::memory_order_relaxed)) < a_.rows;)
                for (int64_t i = begin; i < std::min<int64_t>(begin + piece_, a_.rows); ++i)
                    body(Index(i), accumulators);
        });
    }

    Index count_row(Index i, Accumulator* accumulators) const {
        Index count = 0;
        for (Index k : a_.row(i))
            for (Index l : b_.row(a_.columns[k])) count += std::exchange(accumulators[b_.columns[l]].row, i) != i;
        return count;
    }

    void fill_row(Csr<V> c, Index i, Accumulator* accumulators) const {
        Index *first = c.columns + c.starts[i], *last = first;
        for (Index k : a_.row(i))
            for (Index l : b_.row(a_.columns[k])) {
                const V term = a_.values[k] * b_.values[l];
                Accumulator& accumulator = accumulators[b_.columns[l]];
                if (accumulator.row == i)
                    accumulator.sum += term;
                else {
                    accumulator = {i, term};
                    *last++ = b_.columns[l];
                }
            }
        if (order_ == ColumnOrder::increasing) std::sort(first, last);
        for (Index k : c.row(i)) c.values[k] = accumulators[c.columns[k]].sum;
    }

    Csr<V> a_, b_;
    ColumnOrder order_;
    int64_t piece_;
    int threads_;
    Scratch<Accumulator> accumulators_;
};

// The diagonal of B B' for the block of B above row `rows` and from column `first` on.
Owned<vec> row_squares(const smat& b, Index rows, Index first) {
    Owned<vec> sums = zero_vec(b.m, b.is_complex);
    visit(b, [&]<class V>(Csr<V> a) {
        a.rows = std::min(a.rows, rows);
        a.for_each([&](Index i, Index j, Index k) {
            if (j >= first) entries<V>(*sums)[i] += a.values[k] * a.values[k];
        });
    });
    return sums;
}

void require_operands(const smat* a, const vec* x, const char* function = __builtin_FUNCTION()) {
    here.require(a, "A != NULL", function);
    here.require(x, "x != NULL", function);
}

// The body of the exported products with a vector.
enum class Missing { refused, created };
vec* exported_product(vec* y, Missing missing, const smat* a, bool transposed, const vec* x, double alpha, double beta,
                      const char* function = __builtin_FUNCTION()) {
    require_operands(a, x, function);
    here.require(y || missing == Missing::created, "y != NULL", function);
    y = given_or_new(y, transposed ? a->n : a->m, a->is_complex);
    if (transposed)
        multiply_transposed(*y, *a, *x, alpha, beta);
    else
        multiply(*y, *a, *x, alpha, beta);
    return y;
}

}  // namespace

void multiply(vec& y, const smat& a, const vec& x, double alpha, double beta) {
    apply(y, a, false, x, alpha, beta, {});
}

void multiply_transposed(vec& y, const smat& a, const vec& x, double alpha, double beta) {
    apply(y, a, true, x, alpha, beta, {});
}

RepeatedProduct::RepeatedProduct(const smat& a, bool transposed) : a_(a), transposed_(transposed) {
    if ((!a.sym && !transposed) || a.m != a.n) return;
    if (const int threads = threads_for(a.ia[a.m]); threads > 1)
        bands_ = unless_out_of_memory([&] { return cut_into_bands(pattern(a), threads); });
}

void RepeatedProduct::multiply(vec& y, const vec& x, double alpha, double beta) const {
    apply(y, a_, transposed_, x, alpha, beta, bands_);
}

void RepeatedProduct::precise_residual(vec& r, const vec& x, const vec& b, double shift) const {
    here.require(!transposed_ && a_.m == a_.n, "A->m == A->n");
    for (const vec* v : {static_cast<const vec*>(&r), &x, &b}) {
        here.require(v->n == a_.m, "A->m == x->n");
        here.require(!v->is_complex == !a_.is_complex, "A->is_complex == x->is_complex");
    }
    visit(a_, [&]<class V>(Csr<V> a) {
        const V* in = entries<V>(x).data();
        Scratch<PreciseSum<V>> sums(a.rows);
        if (shift != 0)
            for_each_index(a.rows, [=, sum = sums.data()](size_t i) { add_product(sum[i], V(-shift), in[i]); });
        if (a.symmetric)
            scatter(a, in, sums.data(), 1, bands_);
        else
            for_each_row_sum<PreciseSum<V>>(a, in, [sum = sums.data()](Index i, const auto& row) { sum[i] += row; });
        for_each_index(a.rows, [sum = sums.data(), out = entries<V>(r).data(), side = entries<V>(b).data()](size_t i) {
            out[i] = sum[i].taken_from(side[i]);
        });
    });
}

void residual(vec& r, const smat& a, const vec& x, const vec& b) {
    here.require(a.m == x.n, "A->m == x->n");
    here.require(a.m == b.n, "A->m == b->n");
    residual(r, as_operator(a), x, b);
}

void precise_residual(vec& r, const smat& a, const vec& x, const vec& b) {
    here.require(a.m == x.n, "A->m == x->n");
    here.require(a.m == b.n, "A->m == b->n");
    RepeatedProduct(a).precise_residual(r, x, b);
}

Owned<smat> product(const smat& a, const smat& b, ColumnOrder order) {
    here.require(!a.sym, "A->sym == 0");
    here.require(!b.sym, "B->sym == 0");
    here.require(a.is_complex == b.is_complex, "A->is_complex == B->is_complex");
    here.require(a.n == b.m, "A->n == B->m");
    return as_smat(visit(a, [&]<class V>(Csr<V> left) { return SparseProduct(left, view<V>(b), order).compute(); }));
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;
using enum Missing;

vec* smat_vecmul(vec* dst, const smat* A, const vec* x) { return exported_product(dst, created, A, false, x, 1, 0); }
VELDRIS_ALIAS(smat_vecmul_cpx, smat_vecmul)
vec* smat_vecaddmul(vec* y, const smat* A, const vec* x) { return exported_product(y, refused, A, false, x, 1, 1); }

vec* smat_vecmul_trans(vec* dst, const smat* A, const vec* x) {
    return exported_product(dst, created, A, true, x, 1, 0);
}

vec* smat_vecaddmul_trans(vec* dst, const smat* A, const vec* x) {
    return exported_product(dst, created, A, true, x, 1, 1);
}

vec* smat_gemv(const smat* A, const vec* x, vec* y, double alpha, double beta) {
    return exported_product(y, refused, A, false, x, alpha, beta);
}

vec* smat_gemv_trans(const smat* A, const vec* x, vec* y, double alpha, double beta) {
    return exported_product(y, refused, A, true, x, alpha, beta);
}

vec* smat_calc_residual(vec* dst, const smat* A, const vec* x, const vec* b) {
    require_operands(A, x);
    here.require(b, "b != NULL");
    dst = given_or_new(dst, b->n, b->is_complex);
    precise_residual(*dst, *A, *x, *b);
    return dst;
}

vec* smat_vecmul_mkl(vec* dst, const smat* A, const vec* x) {
    require_operands(A, x);
    here.require(A->n == x->n, "A->n == x->n");
    here.require(!dst || A->m == dst->n, "A->m == y->n");
    not_implemented();
}

smat* smat_matmul(const smat* A, const smat* B) {
    here.require(B, "B != NULL");
    return product(*A, *B).release();
}

smat* smat_matmul3(const smat* A, const smat* B, const smat* C) {
    return product(*A, *product(*B, *C, ColumnOrder::any)).release();
}

smat* smat_matmul3_ABCt(const smat* A, const smat* B, const smat* C) {
    return product(*A, *product(*B, *transposed(*C))).release();
}

vec* smat_matmul_diag_BBt(const smat* B) { return row_squares(*B, B->m, 0).release(); }
vec* smat_matmul_diag_BBt_kkt(const smat* B, uint32_t k) { return row_squares(*B, k, k).release(); }
