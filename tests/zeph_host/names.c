/* A host program's own functions and data, under names that the library exports too. The dynamic linker prefers
 * these for everything that the library looks up by name. */

int host_calls;

#define HOST_FUNCTION(name) \
    int name(void) { return ++host_calls; }

HOST_FUNCTION(start_timing)
HOST_FUNCTION(get_time_span)
HOST_FUNCTION(print_trace)
HOST_FUNCTION(print_residual)
HOST_FUNCTION(vec_new)
HOST_FUNCTION(vec_copy)
HOST_FUNCTION(vec_dot)
HOST_FUNCTION(perm_new)
HOST_FUNCTION(smat_gemv)
HOST_FUNCTION(sort_row_qs)
HOST_FUNCTION(solve_pcg)
HOST_FUNCTION(precon_diag)
HOST_FUNCTION(lsqr)

const char methods[1024] = "the host's";
const char preconditioners[1024] = "the host's";

/* The address sanitizer would refuse two variables of one name, which is the very thing tried here. */
const char* __asan_default_options(void) { return "detect_odr_violation=0"; }
