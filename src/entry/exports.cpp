// The entries of veldris.h under all the spellings that compilers of by-reference languages ask the linker for.
#include <veldris.h>

#include "entry/entry.hpp"

void veldrisinit(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam, int* error) {
    veldrisinit_f_(handle, mtype, solver, iparam, dparam, error);
}

// Arguments pass on unchanged, null ones included; what may be null is settled behind veldris_f_,
// which reads a null scalar as 0 and marks the call.
void veldris(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
             const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
             const int* message_level, void* b, void* x, int* error, double* dparam) {
    veldris_f_(handle, max_fac_store, matrix_number, mtype, phase, neqns, a, ia, ja, perm, nb, iparam, message_level, b,
               x, error, dparam);
}

void veldris_residual(const int* mtype, const int* neqns, const void* a, const int* ia, const int* ja, const void* b,
                      const void* x, void* y, double* norm_b, double* norm_residual) {
    veldris_residual_f_(mtype, neqns, a, ia, ja, b, x, y, norm_b, norm_residual);
}

// The argument order is that of veldrisperm1, and this entry reports no status of its own.
void veldris_perm(void* handle, const int* unused, const int* also_unused, int* order, int* matching) {
    veldrisperm1(handle, unused, also_unused, order, matching);
}

void veldris_copy_symbolic_factor(void* handles, int* iparams, double* dparams, const int* neqns,
                                  const int* max_fac_store, const int* count) {
    veldris_copy_symbolic_factor1(handles, iparams, dparams, neqns, max_fac_store, count);
}

// A null dimension or type reads as 0, which the checks reject.
static int value(const int* scalar) { return scalar ? *scalar : 0; }

// Defines three entries for one kind, turning by-reference scalars into values for the bodies
// whose names end in CC. CHECK_ENTRIES(_z) gives veldris_chkvec_z, which calls veldris_chkvec_zCC.
// A null nb becomes 0 and then means no right-hand sides: the vector check returns 0 without
// reading b.
#define CHECK_ENTRIES(kind)                                                                                        \
    void veldris_chkmatrix##kind(const int* mtype, const int* neqns, const void* a, const int* ia, const int* ja,  \
                                 int* error) {                                                                     \
        veldris_chkmatrix##kind##CC(value(mtype), value(neqns), a, ia, ja, error);                                 \
    }                                                                                                              \
    void veldris_chkvec##kind(const int* neqns, const int* nb, const void* b, int* error) {                        \
        veldris_chkvec##kind##CC(value(neqns), value(nb), b, error);                                               \
    }                                                                                                              \
    void veldris_printstats##kind(const int* mtype, const int* neqns, const void* a, const int* ia, const int* ja, \
                                  const int* nb, const void* b, int* error) {                                      \
        veldris_printstats##kind##CC(value(mtype), value(neqns), a, ia, ja, value(nb), b, error);                  \
    }
// With an empty kind the pasted names have no suffix; these are the entries for real values, and
// _z makes those for complex ones. A kind added here needs its CC bodies in index_checks.cpp too.
CHECK_ENTRIES()
CHECK_ENTRIES(_z)

void veldris_exist_parallel() {}
void veldris_ipopt_newinterface() {}

// The two unnamed arguments are ignored. There is no status: if the handle, the number or a
// pointer will not do, the caller's arrays stay as they were.
void veldris_get_schur(void* handle, const int*, const int* matrix_number, const int*, void* values, int* row_starts,
                       int* columns) {
    get_schur_body(handle, matrix_number, values, row_starts, columns);
}

// The unnamed arguments are ignored here as well, but the outcome is reported. A null error drops
// the code and changes nothing else.
void veldris_add_schur(const int* first_row, const int* first_column, const int* last_row, const int* last_column,
                       const void* alpha, const void* beta, void* block, const int* leading_dimension, void* handle,
                       const int*, const int* matrix_number, const int*, int* error) {
    const int result = add_schur_body(first_row, first_column, last_row, last_column, alpha, beta, block,
                                      leading_dimension, handle, matrix_number);
    if (error) *error = result;
}

// The matrix number comes by value, whereas veldris_get_schur takes a pointer to it. The aliases
// below share this body, so callers using the spellings with underscores must also pass it by
// value.
void veldris_get_factor_csc(void* handle, void* l_values, int* l_starts, int* l_rows, void* d_values, int* d_starts,
                            int* d_rows, int* order, int* positions, int* supernode_starts, int* supernodes,
                            int matrix_number) {
    veldris_get_factor_csc1(handle, l_values, l_starts, l_rows, d_values, d_starts, d_rows, order, positions,
                            supernode_starts, supernodes, matrix_number);
}

// Takes double values only: the body writes nothing for a factor of a complex type. The matrix
// number is by value again.
void veldris_get_inverse_factor_csc(void* handle, double* values, int* starts, int* rows, int* order,
                                    int matrix_number) {
    veldris_get_inverse_factor_csc1(handle, values, starts, rows, order, matrix_number);
}

// Fills the caller's pointers rather than the caller's arrays: they are set to storage that stays
// with the factor's slot, so the caller must not free it.
void veldris_get_factor_fenwa(void* handle, int matrix_number, int* supernodes, double** values, int** supernode_starts,
                              int64_t** column_starts, int64_t** list_starts, int** rows, int** order) {
    veldris_get_factor_fenwa2(handle, matrix_number, supernodes, values, supernode_starts, column_starts, list_starts,
                              rows, order);
}

// clang-format off
#define UPPER_CASE(NAME, body)           VELDRIS_ALIAS(NAME, body) VELDRIS_ALIAS(NAME##_, body)
// The name may differ from the body: UNDERSCORES(veldris_chkvec_D, veldris_chkvec) makes
// veldris_chkvec_D_ and veldris_chkvec_D__.
#define UNDERSCORES(name, body)          VELDRIS_ALIAS(name##_, body) VELDRIS_ALIAS(name##__, body)
// Three aliases, with the body itself as the fourth name. For veldris_perm they are veldris_perm_,
// VELDRIS_PERM and VELDRIS_PERM_.
#define FOUR_NAMES(body, NAME)           VELDRIS_ALIAS(body##_, body) UPPER_CASE(NAME, body)
// As above plus the form with two underscores; again the body counts as one of the five.
#define FIVE_NAMES(body, NAME)           UNDERSCORES(body, body) UPPER_CASE(NAME, body)
// Four aliases, none of them the body: for the suffix _d of veldris these are veldris_d,
// veldris_d_, VELDRIS_D and VELDRIS_D_.
#define SUFFIXED(body, name, NAME)       VELDRIS_ALIAS(name, body) VELDRIS_ALIAS(name##_, body) UPPER_CASE(NAME, body)
// Four plain names and four for each suffix. All lead to one body, so here _d and _z do not choose
// between real and complex.
#define TWELVE_NAMES(body, NAME)         FOUR_NAMES(body, NAME) SUFFIXED(body, body##_d, NAME##_D) \
                                         SUFFIXED(body, body##_z, NAME##_Z)
// Here _z has a body of its own, because the checks must know whether a value is one double or
// two; only _d is another name for the real body. Aliasing _z to the plain body would make it
// refuse complex matrix types.
#define CHECK_NAMES(body, NAME)          FIVE_NAMES(body, NAME) FIVE_NAMES(body##_z, NAME##_Z) \
                                         SUFFIXED(body, body##_d, NAME##_D) VELDRIS_ALIAS(body##_d__, body)
// Lower-case names with a capital suffix, such as veldris_chkvec_D. They do not collide with the
// VELDRIS_CHKVEC_D that CHECK_NAMES makes.
#define WITH_CAPITAL_D(body)             VELDRIS_ALIAS(body##_D, body) UNDERSCORES(body##_D, body)

// The preprocessor cannot change case, so the capital spelling is given by hand and need not
// mirror the other: veldris_copy_symbolic_factor goes with VELDRIS_COPY_SYMBOLICFACTOR. A new
// entry without a row here can be linked under its plain name alone, and a spelling made twice
// would be a duplicate definition.
TWELVE_NAMES(veldris,                      VELDRIS)
TWELVE_NAMES(veldrisinit,                  VELDRISINIT)
TWELVE_NAMES(veldris_residual,             VELDRIS_RESIDUAL)
TWELVE_NAMES(veldris_get_schur,            VELDRIS_GET_SCHUR)
TWELVE_NAMES(veldris_add_schur,            VELDRIS_ADD_SCHUR)
FOUR_NAMES(veldris_get_factor_csc,         VELDRIS_GET_FACTOR_CSC)
FOUR_NAMES(veldris_get_inverse_factor_csc, VELDRIS_GET_INVERSE_FACTOR_CSC)
FOUR_NAMES(veldris_perm,                   VELDRIS_PERM)
FOUR_NAMES(veldris_exist_parallel,         VELDRIS_EXIST_PARALLEL)
FOUR_NAMES(veldris_ipopt_newinterface,     VELDRIS_IPOPT_NEWINTERFACE)
FOUR_NAMES(veldris_copy_symbolic_factor,   VELDRIS_COPY_SYMBOLICFACTOR)
CHECK_NAMES(veldris_chkmatrix,             VELDRIS_CHKMATRIX)
CHECK_NAMES(veldris_chkvec,                VELDRIS_CHKVEC)
CHECK_NAMES(veldris_printstats,            VELDRIS_PRINTSTATS)
WITH_CAPITAL_D(veldris_chkvec)
WITH_CAPITAL_D(veldris_printstats)
VELDRIS_ALIAS(veldris_get_schurcomp_,        veldris_get_schur)
VELDRIS_ALIAS(veldris_add_schurcomp_,        veldris_add_schur)
VELDRIS_ALIAS(veldris_exist_parallel_f_,     veldris_exist_parallel)
VELDRIS_ALIAS(veldris_ipopt_newinterface_f_, veldris_ipopt_newinterface)
// clang-format on
