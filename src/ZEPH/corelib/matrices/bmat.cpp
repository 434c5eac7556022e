// Compressed rows of dense square blocks. B x with general storage runs on all threads, by block rows; the other
// products add into other block rows, and stay on one.
#include <array>
#include <cstdio>

#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/matrices/blocks.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"

// The arrays go first, since the pointers to them are in the record that is freed next.
template <>
void veldris::destroy(bmat* b) noexcept {
    free_arrays(*b);
    std::free(b);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/bmat"};

// Without arrays.
Owned<bmat> new_header(Index m, Index n, Index size, Index sym) {
    // m and n count blocks, while the operator gets its orders in single rows and columns: m = 3,
    // n = 2 and size = 4 give a bn2 of 16 and an operator of 12 by 8. The products are formed in
    // 64 bits and pass checked_count before they become an Index.
    Owned<bmat> b = new_record<bmat>();
    b->m = m;
    b->n = n;
    b->bn = size;
    b->bn2 = checked_count(uint64_t(size) * size);
    b->sym = sym;
    const Index rows = checked_count(uint64_t(m) * size), cols = checked_count(uint64_t(n) * size);
    // The operator holds the address of the record as its data, so it works only as long as the
    // record stays where it is.
    b->op = {rows, cols, b.get(), "B", as_entry(bmat_gemv), as_entry(bmat_gemv_trans)};
    return b;
}

// Without values.
Owned<bmat> with_pattern(NewCsr blocks, Index size) {
    Owned<bmat> b = new_header(blocks->m, blocks->n, size, blocks->sym);
    b->nzb = blocks->nnz;
    // The swaps hand over the index arrays without a copy. The values are left to the caller, who
    // sizes them by nzb * bn2.
    std::swap(b->ia, blocks->ia);
    std::swap(b->ja, blocks->ja);
    return b;
}

// Sets nzb to the number of blocks there is room for, not to the number filled in. The row starts
// are not touched, so the caller has to bring them into line.
void make_room(bmat& b, Index blocks) {
    resize_array(b.ja, blocks);
    resize_array(b.a, size_t(blocks) * b.bn2);
    b.nzb = blocks;
}

void warn_of_no_blocks() { log_warning("Trying to realloc 0 memory."); }

// The default argument is evaluated where the call stands, so a failed check names the calling
// function and not this one.
Csr<NoValue> real_blocks(const bmat& b, const char* function = __builtin_FUNCTION()) {
    here.require(!b.is_complex, "B->is_complex == 0", function);
    return pattern(b);
}

// f(i, j, value) for every stored value, block after block.
template <class F>
void for_each_value(const bmat& b, F f) {
    // The value is passed by reference into the matrix, which lets bmat_scale write through it.
    // With bn = 3, place (1, 2) of the block at (2, 1) is reported as i = 7, j = 5. A symmetric
    // matrix gives its stored blocks only, with diagonal blocks in full.
    real_blocks(b).for_each([&](Index block_row, Index block_column, Index k) {
        for_each_entry(block_at(b, k),
                       [&](int r, int c, double& value) { f(block_row * b.bn + r, block_column * b.bn + c, value); });
    });
}

// Reads real and complex matrices alike, which is why it takes pattern and not real_blocks. What
// is not stored reads as 0.
Complex entry(const bmat& b, Index i, Index j) {
    if (b.sym && i > j) std::swap(i, j);
    const Csr<NoValue> blocks = pattern(b);
    // The block row is tested before the search, which would otherwise read row starts past the
    // end.
    const Index k = i / b.bn < b.m ? blocks.find(i / b.bn, j / b.bn) : blocks.absent;
    if (k == blocks.absent || !b.a) return 0;
    // Blocks lie one after another, each by rows. With bn = 3, entry (4, 8) in the block at
    // position k = 2 is at 2 * 9 + 1 * 3 + 2 = 23, or at doubles 46 and 47 if complex.
    const size_t at = size_t(k) * b.bn2 + i % b.bn * b.bn + j % b.bn;
    return b.is_complex ? Complex(b.a[2 * at], b.a[2 * at + 1]) : b.a[at];
}

// y += alpha op(B) x for some block rows. An order that is known at compile time (else 0) unrolls the small products.
template <int order>
[[gnu::flatten]] void add_products(const bmat& b, Index begin, Index end, bool transposed, double alpha,
                                   const double* __restrict x, double* __restrict y) {
    const int n = order > 0 ? order : int(b.bn);
    const Csr<NoValue> blocks = pattern(b);
    // The counters are size_t, so that k * n * n and j * n are not computed in the narrower Index.
    for (size_t i = begin; i < end; ++i)
        for (size_t k : blocks.row(i)) {
            const size_t j = blocks.columns[k];
            const Dense block{b.a + k * n * n, n, n, n};
            // A symmetric matrix ignores the transposed flag. Its stored block (0, 2) with n = 2
            // adds B x[4..5] to y[0..1] here, and B' x[0..1] to y[4..5] in the next line. A
            // diagonal block is stored whole and must act once only, hence j != i. Without
            // symmetry exactly one of the two lines runs for a block.
            if (blocks.symmetric || !transposed) small_gemv(alpha, block, false, x + j * n, 1, y + i * n);
            if (blocks.symmetric ? j != i : transposed) small_gemv(alpha, block, true, x + i * n, 1, y + j * n);
        }
}

void apply(vec& y, const bmat& b, bool transposed, const vec& x, double alpha, double beta) {
    const Index blocks_in = transposed ? b.m : b.n, blocks_out = transposed ? b.n : b.m;
    here.require(blocks_in * b.bn == x.n, blocks_in == b.m ? "(A->m * A->bn) == x->n" : "(A->n * A->bn) == x->n");
    here.require(blocks_out * b.bn == y.n, blocks_out == b.m ? "(A->m * A->bn) == y->n" : "(A->n * A->bn) == y->n");
    here.require(!x.is_complex && !y.is_complex, "x->is_complex == 0 && y->is_complex == 0");
    // Counts the multiplications, one for each stored value. real_blocks also turns away a complex
    // matrix here, before y is changed.
    const uint64_t work = uint64_t(real_blocks(b).entries()) * b.bn2;
    // The copy has to be made before prepare_sum, which overwrites y and with it an x in the same
    // array. It also keeps the __restrict promise of the kernels.
    const Owned<vec> saved = x.v == y.v ? copy(x) : nullptr;
    prepare_sum(y, beta);

    constexpr std::array kernels{add_products<0>, add_products<1>, add_products<2>, add_products<3>,
                                 add_products<4>, add_products<5>, add_products<6>};
    // Block orders 1 to 6 have a kernel of their own. A larger one, such as 8, takes kernel 0,
    // which reads the order from the matrix.
    const auto kernel = kernels[b.bn < kernels.size() ? b.bn : 0];
    for_each_piece(
        b.sym || transposed ? 1 : threads_for(work), b.m, piece_of_rows(b.m, work),
        [&](Index begin, Index end) { kernel(b, begin, end, transposed, alpha, saved ? saved->v : x.v, y.v); });
}

ColumnFindings inspect(const bmat& b) { return inspect_columns(pattern(b), b.nzb); }

template <class T>
void print_each(const char* heading, const T* array, size_t first, size_t end, const char* format) {
    // A null array prints its heading and nothing more.
    std::fputs(heading, stdout);
    for (size_t k = first; array && k < end; ++k) std::printf(format, array[k]);
}

constexpr Index most_printed = 20;  // block columns

}  // namespace

Owned<bmat> in_dense_blocks(const smat& matrix, Index size) {
    here.require(size > 0 && matrix.m % size == 0, "(block_size * b_m) == A->m");
    here.require(matrix.n % size == 0, "(block_size * b_n) == A->n");
    const Csr<double> a = real_view(matrix);
    // The pattern must be complete before the values, since nzb gives their number and each entry
    // is placed by the position of its block.
    Owned<bmat> b = with_pattern(block_pattern(pattern(matrix), size), size);
    if (b->nzb == 0) warn_of_no_blocks();
    // Places in a block for which the sparse matrix has no entry keep this zero.
    b->a = new_zeros<double>(size_t(b->nzb) * b->bn2);
    for_each_in_blocks(pattern(matrix), pattern(*b), size, [&](Index i, Index j, Index k, Index position) {
        const Dense block = block_at(*b, position);
        block(i % size, j % size) = a.values[k];
        // The sparse matrix holds one triangle, but add_products and entry expect whole diagonal
        // blocks. With size 2, entry (2, 3) goes to places (0, 1) and (1, 0) of block (1, 1),
        // while (1, 2) goes only to place (1, 0) of block (0, 1).
        if (a.symmetric && i / size == j / size) block(j % size, i % size) = a.values[k];
    });
    return b;
}

Owned<smat> to_smat(const bmat& b, double threshold) {
    return as_smat(collect<double>(b.m * b.bn, b.n * b.bn, b.sym, [&](auto put) {
        for_each_value(b, [&](Index i, Index j, double value) {
            // The lower halves of symmetric diagonal blocks are dropped, as they repeat the upper
            // ones. With threshold 0 even the zeros that fill up the blocks become entries; with
            // 0.5, a value of -0.5 goes and a NaN stays.
            const bool mirrored = b.sym && j < i, small = threshold != 0 && std::abs(value) <= threshold;
            if (!mirrored && !small) put(i, j, value);
        });
    }));
}

void multiply(vec& y, const bmat& b, const vec& x, double alpha, double beta) { apply(y, b, false, x, alpha, beta); }

void multiply_transposed(vec& y, const bmat& b, const vec& x, double alpha, double beta) {
    apply(y, b, true, x, alpha, beta);
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

bmat* bmat_new(uint32_t m, uint32_t n, uint32_t bn, int sym) {
    return with_pattern(empty_csr(m, n, sym, false), bn).release();
}

bmat* bmat_new_nzb(uint32_t m, uint32_t n, uint32_t bn, uint32_t nzb, int sym) {
    Owned<bmat> b = with_pattern(empty_csr(m, n, sym, false), bn);
    make_room(*b, nzb);
    return b.release();
}

bmat* bmat_new_from(uint32_t m, uint32_t n, uint32_t bn, uint32_t* ia, uint32_t* ja, double* a, int sym) {
    // The header takes the three arrays as they are, without a copy. ia must already be filled,
    // because its last element gives nzb.
    bmat* b = new_header(m, n, bn, sym).release();
    b->ia = ia;
    b->ja = ja;
    b->a = a;
    b->nzb = ia[m];
    return b;
}

void bmat_realloc(bmat* B, uint32_t nzb) {
    // With 0 blocks, the arrays stay as they are and only the count drops to zero.
    if (nzb > 0) return make_room(*B, nzb);
    warn_of_no_blocks();
    B->nzb = 0;
}

void bmat_free(bmat* B) { discard(B); }
bmat* bmat_new_from_smat(const smat* A, uint32_t block_size) { return in_dense_blocks(*A, block_size).release(); }
smat* bmat_to_smat(const bmat* B, double threshold) { return to_smat(*B, threshold).release(); }

smat* bmat_fake_smat(const bmat* B) {
    smat* fake = as_smat(empty_csr(B->m, B->n, B->sym, false)).release();
    // The row starts that came with the empty matrix are freed before their pointer is replaced.
    // From then on the result shares ia and ja with B: they must be freed only once, and B has to
    // live as long as the result is used. Each block counts as one entry.
    std::free(fake->ia);
    fake->ia = B->ia;
    fake->ja = B->ja;
    fake->nnz = B->nzb;
    return fake;
}

bmat* bmat_copy_full_structure(bmat* B, int, uint32_t* map) {
    // Without symmetry the result is B itself and map is not touched, so a caller must compare the
    // pointers before freeing both. The expanded matrix has a pattern but no values.
    return B->sym ? with_pattern(expand(pattern(*B), map), B->bn).release() : B;
}

void bmat_get_ij_elem(const bmat* B, uint32_t i, uint32_t j, double* re, double* im) {
    const Complex value = entry(*B, i, j);
    *re = value.real();
    *im = value.imag();
}

double* bmat_get_ij_block(const bmat* B, uint32_t block_row, uint32_t block_column) {
    const Csr<NoValue> blocks = real_blocks(*B);
    const Index k = block_row < B->m ? blocks.find_mirrored(block_row, block_column) : blocks.absent;
    // The pointer leads into B's own values, so writing through it changes the matrix, and it does
    // not outlast a reallocation.
    return k == blocks.absent || !B->a ? nullptr : block_at(*B, k).data;
}

vec* bmat_get_diag_scaling(const bmat* B) {
    const Csr<NoValue> blocks = real_blocks(*B);
    Owned<vec> d = new_vec(B->m * B->bn);
    for (Index i = 0; i < B->m; ++i) {
        const Index k = blocks.find(i, i);
        // new_vec sets no values, so a block row that was passed over would leave its part of d
        // undefined.
        if (k == blocks.absent) give_up(Ending::contract, "Matrix has no diagonal block.");
        for (Index r = 0; r < B->bn; ++r) d->v[i * B->bn + r] = block_at(*B, k)(r, r);
    }
    return reciprocal_roots(std::move(d)).release();
}

void bmat_scale(bmat* B, const vec* rows, const vec* columns) {
    here.require(B, "B");
    here.require(B->m * B->bn == rows->n, "B->m * B->bn == rs->n");
    here.require(B->n * B->bn == columns->n, "B->n * B->bn == cs->n");
    // Only stored blocks are scaled. For a symmetric matrix rows and columns should therefore
    // agree, since the products take the other triangle from the same values.
    for_each_value(*B, [&](Index i, Index j, double& value) { value *= rows->v[i] * columns->v[j]; });
}

vec* bmat_gemv(const bmat* B, const vec* x, vec* y, double alpha, double beta) {
    multiply(*y, *B, *x, alpha, beta);
    return y;
}

vec* bmat_gemv_trans(const bmat* B, const vec* x, vec* y, double alpha, double beta) {
    multiply_transposed(*y, *B, *x, alpha, beta);
    return y;
}

int bmat_equal(const bmat* A, const bmat* B) {
    // The cheap comparisons come first, so that the two conversions are made only when they can
    // still matter.
    return A->nzb == B->nzb && A->bn == B->bn && A->sym == B->sym && equal(*to_smat(*A), *to_smat(*B), 0);
}

int bmat_equal_smat(const bmat* B, const smat* A) { return A->sym == B->sym && equal(*A, *to_smat(*B), 0); }

int bmat_check_ia(const bmat* B) {
    const Index *ia = B->ia, m = B->m;
    if (ia[0] != 0) log_error("ia[0] != 0");
    // Equal neighbours count as an error too: ia = 0, 2, 2, 5 fails because block row 1 is empty.
    // All three tests are made and logged before the result is formed.
    const Finding flat = rows_without_entries(pattern(*B));
    if (flat) {
        log_error("ia[%5d] (%7d) <= ia[%5d] (%7d)", flat.row + 1, ia[flat.row + 1], flat.row, ia[flat.row]);
        log_error("Matrix has %d non-increasing rows.", flat.count);
    }
    if (ia[m] != B->nzb) log_error("Matrix nzb not consistent! ia[%d]=%d, nzb=%d.", m, ia[m], B->nzb);
    return ia[0] == 0 && !flat && ia[m] == B->nzb;
}

int bmat_check_ja(const bmat* B) {
    return report_columns(pattern(*B), inspect(*B),
                          [](Csr<NoValue>, Index i, Index k) { log_error("ja[%d] >= ja[%d] in row %d", k, k + 1, i); });
}

int bmat_check_structural_symmetry(const bmat* B) { return report_lower_part(pattern(*B), inspect(*B)); }

void bmat_print(const bmat* B) {
    if (B->n > most_printed) return;
    // The number of blocks comes from the row starts and not from nzb. Held as size_t, it keeps
    // the offsets into the values out of Index arithmetic.
    const size_t blocks = B->ia[B->m], per_block = B->bn2;
    std::printf("\nB->n: %d", B->n);
    print_each("\na:  ", B->a, 0, blocks * per_block, "%e ");
    print_each("\nia: ", B->ia, 0, size_t(B->m) + 1, "%d ");
    print_each("\nja: ", B->ja, 0, blocks, "%d ");
    std::putchar('\n');
    for (Index i = 0; i < B->m; ++i) {
        // Each line has the values of one block row in storage order, block after block, and not
        // as the rows of the matrix.
        print_each("", B->a, B->ia[i] * per_block, B->ia[i + 1] * per_block, "%8.2f ");
        std::puts("+++");
    }
    std::puts("---");
}

void bmat_print_ij(const bmat* B) {
    // The limit counts block columns, so 20 of them with bn = 6 still print 120 pairs. Only row 0
    // is shown.
    if (B->n > most_printed) return;
    for (Index j = 0; j < B->n * B->bn; ++j) {
        const Complex value = entry(*B, 0, j);
        std::printf("%8.2f %8.2f ", value.real(), value.imag());
    }
    std::putchar('\n');
}

void bmat_print_raw(const bmat* B) {
    std::printf("*B     = { %d, %d, bdim: %d, nzb: %d, %s };\n", B->m, B->n, B->bn, B->nzb,
                B->sym ? "symmetric" : "non-symmetric");
    print_arrays("B", {B->ia, size_t(B->m) + 1}, {B->ja, B->nzb}, {B->a, size_t(B->nzb) * B->bn2});
}
