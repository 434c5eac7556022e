// What a caller can find behind the handle, at fixed positions. The library writes these records and works from its own
// objects (solver.hpp). Words that are not named stay 0.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace veldris {

inline constexpr int64_t absent = 777777777;  // in place of an array that does not exist

enum HandleWord {
    call_count_word = 0,  // checked calls since the last analysis began; 0: the other words mean nothing
    record_word = 1,
    factor_table_word = 3,
    structure_word = 7,  // not null while there is an analysis
    // Both are there for the unsymmetric types, and for the others after a matching.
    matching_word = 12,  // n indices from 1: the row that faces each column; for symmetric types the order
    scaling_word = 13,   // n factors of the columns, then n of the rows, as the latest matching found them
    last_used_word = 19,
};

// One for each factorization number.
struct FactorRecord {
    int64_t values = 0;             // their address
    int64_t valid_values = absent;  // the same once they are a factor
    int64_t word_2 = 0;
    int64_t length = 0;  // entries of L and U times the width; 0 if they lie in files
    int64_t width = 0;   // doubles of a value of the matrix
    int64_t word_5 = 0;
};

// The lines of the report, and the first entries of the timing area.
enum class Step { graph, ordering, symbolic, lists, scaling, factorization, solve, iteration, rest, total };
inline constexpr int step_count = 10;

struct TimingArea {
    std::array<double, step_count> seconds;
    double entries_10_11[2];
    double tolerance;  // of CG and CGS
    double entry_13;
    double gigaflops;
    double stamp;  // the end of the last call, or the relative residual of its refinement
    double determinant_phase, log_determinant;
    double entries_18_19[2];
};

// Names that repeat an entry of iparam hold what the last accepted call made of it. `refactor` is 1 while a
// factorization is due: after the analysis, and after CG or CGS has failed. `factorized_mark` is -1 from the first
// factorization on, also a failed one.
struct ControlRecord {
    int32_t neqns, neqns1, nnz_offdiag, nadj, val_width, words_5_6[2], sol_in_b, int_max, out_unit;
    int32_t msg_flag, mtype, word_12, ordering, nthreads, panel_width, flag16, cgs_ctl, sym_storage, seq_mode;
    int32_t user_perm, has_symbolic_factor, longest_column, init23, init24, words_25_29[5];
    int32_t nsuper, snode_maxchain, words_32_38[7], cgs_blowup;
    int32_t cgs_step_limit, cgs_checkpoint, refactor, words_43_46[4], factorized_mark, max_fac_store, ierr_internal;
    int32_t pivoting, words_51_52[2], nnz, word_54, tl_topsep, words_56_58[3], ndom;
    int32_t ddist_len, nperturbed, npos, nneg, nref_steps, pert_exp, matching, transposed, scaling, par_two_phase;
    int32_t par_solve, word_71, iparam26, ooc_mode, mem_peak_kb, mem_kept_kb, mem_fact_kb, words_77_78[2], nmarked;
    int32_t nmarked2, par_metis, single_prec, partial, exact_mode, tl_mode, tl_nodes, word_87, tl_parts, two_level;
    int64_t lnz_len, unz_len, lindx_len, counted_entries;
    int32_t want_det, nschur;
    int32_t schur_entries, ndense, iparam41;
    std::array<int32_t, 8> metis_opts;
    int32_t words_111_299[189];
    TimingArea timing;
    std::array<int64_t, 100> directory;  // all absent: the arrays belong to Analysis and Factor
    int32_t words_540_939[400];
};

// Each line above holds ten words, so that it is enough to pin their beginnings.
static_assert(offsetof(ControlRecord, msg_flag) == 4 * 10);
static_assert(offsetof(ControlRecord, user_perm) == 4 * 20);
static_assert(offsetof(ControlRecord, nsuper) == 4 * 30);
static_assert(offsetof(ControlRecord, cgs_step_limit) == 4 * 40);
static_assert(offsetof(ControlRecord, pivoting) == 4 * 50);
static_assert(offsetof(ControlRecord, ddist_len) == 4 * 60);
static_assert(offsetof(ControlRecord, par_solve) == 4 * 70);
static_assert(offsetof(ControlRecord, nmarked2) == 4 * 80);
static_assert(offsetof(ControlRecord, lnz_len) == 4 * 90);
static_assert(offsetof(ControlRecord, schur_entries) == 4 * 100);
static_assert(offsetof(ControlRecord, timing) == 4 * 300);
static_assert(offsetof(TimingArea, gigaflops) == 8 * 14);
static_assert(offsetof(ControlRecord, directory) == 4 * 340);
static_assert(sizeof(ControlRecord) == 4 * 940);
static_assert(sizeof(FactorRecord) == 8 * 6);

}  // namespace veldris
