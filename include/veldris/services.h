/* What stands behind the entries of veldris.h, and the small services of the direct solver. A program needs none of
 * them to solve a system. Arguments are passed by reference unless their type says otherwise, indices count from 1, and
 * matrices are those of veldris.h. */
#ifndef VELDRIS_SERVICES_H
#define VELDRIS_SERVICES_H

#include "records.h"

struct tms;

VELDRIS_BEGIN_C

/* ---- The bodies of the entries of veldris.h with the like names ---- */

void veldrisinit_f_(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam, int* error);
void veldris_f_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
                const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
                const int* message_level, void* b, void* x, int* error, double* dparam);
/* The same without the two queries and the shortcut for diagonal matrices. */
void veldris_ccc_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
                  const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
                  const int* message_level, void* b, void* x, int* error, const void* unused, double* dparam);
void veldris_residual_f_(const int* mtype, const int* neqns, const void* a, const int* ia, const int* ja, const void* b,
                         const void* x, void* y, double* norm_b, double* norm_residual);
void veldrisperm1(void* handle, const int* unused, const int* also_unused, int* order, int* matching);
void veldris_copy_symbolic_factor1(void* handles, int* iparams, double* dparams, const int* neqns,
                                   const int* max_fac_store, const int* count);
void veldris_get_factor_csc1(void* handle, void* l_values, int* l_starts, int* l_rows, void* d_values, int* d_starts,
                             int* d_rows, int* order, int* positions, int* supernode_starts, int* supernodes,
                             int matrix_number);
void veldris_get_inverse_factor_csc1(void* handle, double* values, int* starts, int* rows, int* order,
                                     int matrix_number);
void veldris_get_factor_fenwa2(void* handle, int matrix_number, int* supernodes, double** values,
                               int** supernode_starts, int64_t** column_starts, int64_t** list_starts, int** rows,
                               int** order);

/* ---- The checks of veldris.h, with their numbers by value ---- */

void veldris_chkmatrixCC(int mtype, int n, const void* a, const int* ia, const int* ja, int* error);
void veldris_chkmatrix_zCC(int mtype, int n, const void* a, const int* ia, const int* ja, int* error);
void veldris_chkvecCC(int n, int nb, const void* b, int* error);
void veldris_chkvec_zCC(int n, int nb, const void* b, int* error);
void veldris_printstatsCC(int mtype, int n, const void* a, const int* ia, const int* ja, int nb, const void* b,
                          int* error);
void veldris_printstats_zCC(int mtype, int n, const void* a, const int* ia, const int* ja, int nb, const void* b,
                            int* error);
/* The code of veldris_chkmatrix for the pattern alone; prints nothing. */
int check_structural(int mtype, int n, const int* ia, const int* ja);
/* The text of the last of these checks that failed, in any thread. */
extern char GLOBALerrmsg[1024];
/* The lines of veldris_printstats about the matrix. */
void print_matrix_stats(int mtype, int n, int entries, double largest, double least);

/* ---- Diagonal matrices, real and complex ---- */

/* `error` is i if row i has not exactly one entry in a column of its own, and -i if that entry is 0. If `solves` is 1,
 * x receives the solution, and if `in_b` is 1 so does b. The real form also gives the inertia and ln |det|. */
void diag_veldris_(const int* n, const int* nb, const int* ia, const int* ja, const double* a, double* b, double* x,
                   int* error, const int* in_b, const int* solves, int* positive, int* negative,
                   double* log_determinant);
void c_diag_veldris_(const int* n, const int* nb, const int* ia, const int* ja, const void* a, void* b, void* x,
                     int* error, const int* in_b, const int* solves);
/* Replace `a` by the inverse, as phase -22 does. The arguments without a name are not used. */
void diag_veldris_inv_(const int* n, const int*, const int* ia, const int* ja, double* a, void*, void*, int* error,
                       const int*, const int*, int*, int*);
void c_diag_veldris_inv_(const int* n, const int*, const int* ia, const int* ja, void* a, void*, void*, int* error,
                         const int*, const int*);

/* ---- Matrices and graphs ---- */

/* The largest modulus off the diagonal; 0 if there is none. */
void maxnorm_a_(const int* n, const void* unused, const int* ia, const int* ja, const double* a, double* norm);
void c_maxnorm_a_(const int* n, const void* unused, const int* ia, const int* ja, const void* a, double* norm);

/* The connected components. `component` receives that of each vertex and `queue` the vertices, component after
 * component. Sizes and first vertices are recorded for as many as `count` says on entry; it returns their number.
 * `largest_end` is the place in the queue after the largest recorded one. `status` becomes 0. */
void connected_sets_fc_(const int* n, const int* xadj, const int* adjncy, int* component, int* queue, int* count,
                        int* sizes, int* first_vertices, int* largest, int* largest_size, int* largest_end,
                        int* largest_degree, int* status);

/* ---- The records of a handle ---- */

/* Copy a 64-bit count that need not be aligned. */
void getj8_comi_(void* to, const void* from);
void setj8_comi_(const void* from, void* to);
/* The six 64-bit words of a factor's record become 0, but the second `marker`. Nothing is freed. */
void clean_fact_fc_(void* record, const int64_t* marker);
/* The first line of the statistics for the control record handle[1], if its last call had messages on. */
void print_info_veldris_(const void* record);

/* ---- Clocks and threads ---- */

void timer_veldris_(double* seconds); /* of OpenMP's wall clock */
/* Calls times(); `ticks` count from some moment in the past, modulo 2^31. `ticks_per_second` is set if it is 0. */
void my_ftime_veldris_(struct tms* process_times, int* ticks_per_second, int* ticks);
/* The number in OMP_NUM_THREADS, which is also printed. If it is not set: OpenMP's default, and once a reminder. */
void get_proc_veldris_(int* threads);

/* ---- Printing ---- */

/* One line from a format of printf and `count` values, at most four; the first to standard error, the others to
 * standard output. The format ends in a zero byte, and `length` is not read. */
void print_ci_(const int* length, const char* format, const int* count, const int32_t* values);
void prints_ci_(const int* length, const char* format, const int* count, const int32_t* values);
void prints_cj_(const int* length, const char* format, const int* count, const int64_t* values);
void prints_cr_(const int* length, const char* format, const int* count, const double* values);
void prints_cri_(const int* length, const char* format, const double* real, const int* integer);
void newline_(void); /* an empty line on standard output */
void r8write_(void); /* and on standard error */
/* A text padded with blanks becomes one that ends in a zero byte, which `kept_length` counts. */
void conv_atoi_(const int* length, const char* padded, int* kept_length, char* text);
void veldrisloginit_c_(void); /* zeph_log_init of zeph/report.h */

/* ---- Without effect ---- */

void open_stat_(const void*, const char*, const int*, const char*, int* status); /* status = 0 */
/* Also exported as prtivl_veldris_, prtivs_veldris_, prtrvs_veldris_, br8read_, r8read_, br8write_, bi4read_, i4read_,
 * bi4write_, i4write_ and r84rewind_. */
void prtcvs_veldris_(void);

VELDRIS_END_C

#endif
