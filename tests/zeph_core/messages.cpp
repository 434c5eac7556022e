// The log, the printers, and the ways in which a call ends the process.
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "support/records.hpp"

namespace zeph_test {
namespace {

using testing::ExitedWithCode;
using testing::KilledBySignal;

TEST(Log, TheLevelChoosesTheMessages) {
    const auto write_all = [] {
        _zeph_print_error_msg("e %d", 1);
        // The percent sign travels as an argument and must come out unchanged, not be read as a
        // format.
        _zeph_print_warn_msg("w %s", "100%");
        _zeph_print_stat_msg("s");
        _zeph_print_iter_msg("i");
        _zeph_print_debug_msg("d %d", 2);
    };
    EXPECT_EQ(zeph_debug_get_level(), 1);
    EXPECT_EQ(log_of(write_all, 0), "");
    // Level 1 lets errors, warnings and status messages through but neither iteration nor debug
    // ones. The text from log_of comes without the prefix.
    EXPECT_EQ(log_of(write_all, 1), "ERROR: e 1\nWARNING: w 100%\ns\n");
    // The returned text is dropped on purpose: the next check reads the file itself to see the
    // prefix. The debug message has neither prefix nor line end.
    whole_log_of(write_all);
    EXPECT_EQ(file_text("veldris-ml.out"),
              "[VELDRIS/ML]>> ERROR: e 1\n[VELDRIS/ML]>> WARNING: w 100%\n[VELDRIS/ML]>> s\n[VELDRIS/ML]>> i\nd 2");
}

namespace fs = std::filesystem;

void enter_folder_without_log() {
    // A directory takes the name of the log file, so opening it for writing fails. Its own
    // subdirectory keeps it from being removed as an empty one. Repeated calls from the same place
    // are fine, since existing directories are accepted.
    fs::create_directories("blocked/veldris-ml.out/not empty");
    // The working directory belongs to the whole process, so a caller that goes on running must
    // change back.
    fs::current_path("blocked");
}

TEST(Log, FallsBackToStandardError) {
    const fs::path home = fs::current_path();
    enter_folder_without_log();
    // The failure to open is reported on standard output, while later messages go to standard
    // error.
    EXPECT_EQ(output_of(zeph_log_init).out, "Error while opening file ./veldris-ml.out");
    EXPECT_EQ(output_of([] { smat_free(nullptr); }).err, "[VELDRIS/ML]>> WARNING: Trying to free NULL matrix.\n");
    // Later tests find the log by a relative path and need the old folder. The checks above are
    // EXPECT, not ASSERT, so this line is reached even if they fail.
    fs::current_path(home);
}

// A count of zero or less ends the recursion with an empty string.
std::string repeated(const std::string& text, int times) { return times > 0 ? text + repeated(text, times - 1) : ""; }

TEST(Log, VectorsAndResiduals) {
    const std::string one = "     1.00000000 \n", head = "Inf_Norm of Vector 1.000000e+00\n(\n", tail = ")\n \n";
    // Up to 26 components are printed in full; from 27 on, the first 13 and last 13 remain around
    // the dots. The named form puts the name on standard output and the vector in the log, hence
    // the nested capture. For the residuals, A = 1, x = 3 and b = 4 leave a residual of 1, which
    // gives 1/4, 1/(1 + 4) and 1/(1 * 3 + 4) = 1/7.
    const Written cases[] = {
        {[] { vec_print(vector_of(Values(26, 1))); }, head + repeated(one, 26) + tail},
        {[] { vec_print(vector_of(Values(27, 1))); }, head + repeated(one, 13) + " ... \n" + repeated(one, 13) + tail},
        {[] { EXPECT_EQ(output_of([] { vec_print_named(vector_of({1}), "x"); }).out, "x: "); }, head + one + tail},
        {[] { vec_print_full(vector_of({1})); }, head + "All components in vector\n 0-index: 1.000000e+00 \n" + tail},
        {[] { print_residual(matrix({{1}}), vector_of({3}), vector_of({4})); },
         "\nRelative residual against original matrix:  2.500000e-01   |b - Ax| / |b|\n"
         " Scaled  residual against original matrix:  2.000000e-01   |b - Ax| / (|A| + |b|)\n"
         "Backward error    against original matrix:  1.428571e-01   |b - Ax| / (|A||x| + |b|)\n\n"
         "|A|: 1.000000e+00   |b|: 4.000000e+00   |x|: 3.000000e+00   |b-Ax|: 1.000000e+00\n"},
        {[] {
             // Rows without a stored diagonal are reported with a warning, and the call still
             // returns a matrix to be freed.
             smat_free(smat_copy_full_structure(matrix({{0, 1}, {1, 0}}, SMAT_SYMMETRIC), 1, nullptr));
         },
         "WARNING: Matrix has incomplete diagonal!\n"}};
    for (const Written& c : cases) EXPECT_EQ(log_of(c.call), c.text);
}

TEST(Printing, OnStandardOutput) {
    // A stored zero prints as 0 and an absent entry as a dot. smat_print mirrors -1.5 into the
    // lower triangle, whereas smat_print_structure shows only what is stored.
    const Own a = matrix({{zero, -1.5}, {0, 0}}, SMAT_SYMMETRIC), general = matrix({{4, 1}, {-2, 3}});
    // With 41 entries the row is one past the limit of the raw printer, which then shows 20 at
    // each end. At 41 columns smat_print_named writes just its heading, and ldu_print writes
    // nothing for 41 rows.
    const Own long_row = from_arrays(41, {0, 41}, Indices(41, 7));
    const Own blocks = bmat_new_from_smat(matrix({{4, 0}, {0, 3}}), 1);
    // Three rows do not divide by 2, and the short block comes first: row 0 alone, then rows 1 and
    // 2. The second diagonal block is (2, -3; 0, 4), with a largest column sum of 3 + 4 = 7 and a
    // largest row sum of 2 + 3 = 5.
    const Own grid = sbmat_new_blockdim(matrix({{1, 0, 0}, {0, 2, -3}, {0, 0, 4}}), 2);
    // Permutations are cut in the same way: 40 entries print whole, 41 lose the middle one. A bit
    // vector prints its lowest bit first, so the word 2 reads 010.
    const Written cases[] = {
        {[&] { smat_print(a); }, "  0     -1.50   0.00 \n -1.50   0.00   .    \n\n"},
        {[&] { smat_print_named(long_row, "A"); }, "Matrix A (1x41):\n"},
        {[&] { smat_print_structure(a); }, "[][]\n . .\n\n"},
        {[&] { smat_print_raw(matrix({{2}}, SMAT_SYMMETRIC)); },
         "*A     = { 1, 1, 1, symmetric };\n*A->ia = { 0, 1 }\n*A->ja = { 0 }\n*A->a = { 2.000000e+00 }\n\n"},
        {[&] { smat_print_raw(long_row); }, "*A     = { 1, 41, 41, non-symmetric };\n*A->ia = { 0, 41 }\n*A->ja = { " +
                                                repeated("7, ", 20) + "..." + repeated(", 7", 20) + " }\n\n"},
        {[&] { ldu_print(Own(smat_to_ldu(general, 0))); }, " 4.00e+00] 1.00e+00 \n-2.00e+00  3.00e+00]\n\n"},
        {[&] { ldu_print(Own(smat_to_ldu(Own(smat_ident(41)), 0))); }, ""},
        {[&] { bmat_print(blocks); },
         "\nB->n: 2\na:  4.000000e+00 3.000000e+00 \nia: 0 1 2 \nja: 0 1 \n    4.00 +++\n    3.00 +++\n---\n"},
        {[&] { bmat_print_ij(blocks); }, "    4.00     0.00     0.00     0.00 \n"},
        {[&] { bmat_print_raw(blocks); },
         "*B     = { 2, 2, bdim: 1, nzb: 2, non-symmetric };\n*B->ia = { 0, 1, 2 }\n*B->ja = { 0, 1 }\n"
         "*B->a = { 4.000000e+00, 3.000000e+00 }\n\n"},
        {[&] { sbmat_print_block_norms(grid); }, " 1.000000e+00  0.000000e+00 \n 0.000000e+00  7.000000e+00 \n"},
        {[&] { sbmat_print_block_row_sums(grid); }, " 1.000000e+00  0.000000e+00 \n 0.000000e+00  5.000000e+00 \n"},
        {[&] { dmat_print(Own(dmat_get_diag_block_from_smat(general, 2, 0))); },
         "    4.00     1.00 \n   -2.00     3.00 \n\n"},
        {[&] { perm_print(perm_of(Integers(40, 1))); }, "[1 " + repeated("1 ", 39) + "]\n"},
        {[&] { perm_print(perm_of(Integers(41, 1))); },
         "[1 " + repeated("1 ", 19) + " ... " + repeated("1 ", 20) + "]\n"},
        {[&] { bitvec_print(Own(bitvec_new_from(3, Indices{2}.data()))); }, "[010]\n"}};
    for (const Written& c : cases) EXPECT_EQ(output_of(c.call).out, c.text);
}

TEST(Memory, ZeroBytesAreNoFailure) {
    // The C library may answer a request for zero bytes with a null pointer. The wrappers must not
    // take that for exhausted memory, and shrinking to zero must leave a pointer that can grow
    // again.
    void* memory = _zeph_realloc(_zeph_malloc(0, 8), 0, 8);
    EXPECT_NE(memory, nullptr);
    std::free(_zeph_realloc(memory, 3, 8));
    std::free(_zeph_calloc(0, 8));
}

TEST(Timing, CountsSecondsSinceTheStart) {
    timeval start;
    start_timing(&start);
    // Moving the start back by 1000 seconds replaces waiting. The wide bounds allow for rounding
    // and a slow machine, yet would expose a result in another unit.
    start.tv_sec -= 1000;
    EXPECT_THAT(get_time_span(&start), testing::AllOf(testing::Ge(999), testing::Lt(2000)));
}

// Makes the call with its standard output and its log joined to standard error, which a death test can read.
void run_to_its_end(const std::function<void()>& call) {
    // Many of these calls end in abort, and the limit of zero keeps each from leaving a core file.
    const rlimit no_core{0, 0};
    setrlimit(RLIMIT_CORE, &no_core);
    // The redirection, the limit and the folder change are not undone, so this function belongs
    // inside EXPECT_EXIT, whose child process takes them with it. If the call returns, the death
    // test fails.
    dup2(STDERR_FILENO, STDOUT_FILENO);
    enter_folder_without_log();
    call();
}

TEST(Ending, WithAnExitStatus) {
    // The second row is twice the first, so elimination leaves 0 as the second pivot, which is the
    // 2 in the DGETRF message.
    const auto singular = [] { return dmat_get_diag_block_from_smat(matrix({{1, 2}, {2, 4}}), 2, 0); };
    // Sizes are chosen to overflow: (2^61 + 1) * 8 wraps to 8 in 64 bits and 2^62 * 8 wraps to 0.
    // A wrapper that simply multiplied would get a small block and carry on. At level 0 nothing is
    // logged, but the status is still 7; the empty text matches any output.
    const std::pair<int, Written> cases[] = {
        {7, {[] { _zeph_malloc((size_t(1) << 61) + 1, 8); }, "ERROR during memory allocation!\nObtained "}},
        {7, {[] { _zeph_calloc(size_t(1) << 62, 8); }, "ERROR during cleared memory allocation!\nObtained "}},
        {7, {[] { _zeph_realloc(nullptr, size_t(1) << 62, 8); }, "ERROR during memory RE-allocation!\nObtained "}},
        {7, {[] { smat_vecmul_mkl(nullptr, matrix({{1}}), vector_of({1})); }, "ERROR: Function not implemented."}},
        {7, {[] { zeph_debug_set_level(0), zeph_not_implemented(); }, ""}},
        {9, {[&] { dmat_lu(Own(singular())); }, "Error after DGETRF 2"}},
        {9, {[&] { dmat_invert(Own(singular())); }, "Error after DGETRF 2"}},
        {1, {[] { smat_cpx_to_2x2(matrix({{1}}, SMAT_COMPLEX_GENERAL), 3); }, "ERROR: Unknown 2x2 real formulation."}},
        {1, {[] { smat_eigenvalues(nullptr); }, "ERROR: ARPACK not available!"}},
        {1, {smat_eigenvalues_jdbsym, "ERROR: JDBSYM not available!"}}};
    for (const auto& [status, c] : cases)
        EXPECT_EXIT(run_to_its_end(c.call), ExitedWithCode(status), HasSubstr(c.text));
}

TEST(Ending, ABrokenContractNamesItsCondition) {
    // The symmetric matrix stores no diagonal, which is what the norm, the factorization and the
    // Jacobi step trip over. The wide one has 2 rows and 3 columns, so lengths and block sizes can
    // fit one side only.
    const Own symmetric = matrix({{0, 1}, {1, 0}}, SMAT_SYMMETRIC), wide = matrix({{1, 2, 3}, {4, 5, 6}});
    const Own two = vector_of({1, 2}), three = vector_of({1, 2, 3});
    // With base 1, index 0 lies before the first row. The subtraction wraps to a huge unsigned
    // number, so the single comparison with n catches both ends.
    const uint32_t outside[] = {0};
    const Own from_one = matrix({{1, 2}, {3, 0}});
    // After the shift its row starts count from 1, and functions that expect 0 must stop. The
    // converse case passes the unshifted wide matrix to smat_to_c_indexing.
    smat_to_fortran_indexing(from_one);
    const Written cases[] = {
        {[&] { smat_to_c_indexing(wide); }, "mat->ia[0] == 1"},
        {[&] { smat_vecmul_trans(nullptr, from_one, two); }, "A->ia[0] == 0"},
        {[&] { smat_1_norm(from_one); }, "A->ia[0] == 0"},
        {[&] { sort_row_qs(from_one, 1, 1); }, "A->ia[0] == 0"},
        {[&] { smat_new_nnz(1, 1, 1, 4); }, "type == 0 || type == 1 || type == 2 || type == 3"},
        {[&] { smat_gemv(wide, two, two, 1, 0); }, "A->n == x->n"},
        {[&] {
             // The length 3 fits the matrix, so only the complex flag of the vector can be at
             // fault.
             smat_vecmul(two, wide, vector_of({1, 2, 3}, true));
         },
         "A->is_complex == x->is_complex"},
        {[&] { linop_calc_residual(nullptr, &symmetric->op, three, two); }, "linop->m == x->n"},
        {[&] { smat_matmul(symmetric, wide); }, "A->sym == 0"},
        {[&] { smat_to_ldu(symmetric, 0); }, "src/ZEPH/corelib/ldu"},
        {[&] { smat_1_norm(symmetric); }, "A->ja[j] == i"},
        {[&] { smat_sym_trans_pta(symmetric, nullptr); }, "AT->nnz == AT->ia[AT->m]"},
        {[&] { smat_damped_jacobi(symmetric, two, two, 1); }, "diag != 0"},
        {[&] { smat_new_from_coord(2, 1, outside, outside, two->v, nullptr, 1); }, "rows[k] - base < n"},
        {[&] {
             // All entries are 1, so the determinant of the 2 by 2 block is 0 and it has no
             // inverse.
             smat_inv_sym_block_diag(matrix({{1, 1}, {1, 1}}, SMAT_SYMMETRIC));
         },
         "info == 0"},
        {[&] { bmat_new_from_smat(wide, 3); }, "(block_size * b_m) == A->m"},
        {[&] { bmat_new_from_smat(wide, 2); }, "(block_size * b_n) == A->n"},
        {[&] { bmat_get_diag_scaling(Own(bmat_new_from_smat(symmetric, 1))); }, "ERROR: Matrix has no diagonal block."},
        {[&] { sbmat_new_blockdim(wide, 1); }, "A->m == A->n"},
        {[&] { vec_add(nullptr, two, three); }, "v1->n == v2->n"},
        {[&] {
             // For two entries the valid values are 0 and 1, so 2 would write past the end of the
             // inverse.
             perm_invert(perm_of({0, 2}));
         },
         "2 >= 2 "},
        {[&] {
             // The target holds one entry and the source two; a larger target would be allowed.
             perm_copy(perm_of({0}), perm_of({1, 0}));
         },
         "src->n <= dst->n"},
        {[&] {
             // The pair 1, 0 covers a whole block but in reverse order, so it cannot be condensed
             // to one entry.
             perm_copy_condense(perm_of({1, 0}), 2);
         },
         "ERROR: perm is not really blocked."},
        {[&] { bitvec_set(Own(bitvec_new(33)), 33); }, "bit < bv->size"},
        {[&] { pq_remove_max(Own(prioq_new(1))); }, "pq->size > 0"},
        {[&] { cond_Lk11_delayed_est(outside, two->v, 1, 0, two, nullptr, 0, nullptr, 0, nullptr, 1, 1); },
         "is_complex == 0"}};
    // Here the process must die by SIGABRT, not by an exit status as in the previous test, and the
    // text of the failed condition tells which check stopped it.
    for (const Written& c : cases) EXPECT_EXIT(run_to_its_end(c.call), KilledBySignal(SIGABRT), HasSubstr(c.text));
}

}  // namespace
}  // namespace zeph_test
