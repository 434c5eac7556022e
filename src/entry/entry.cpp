// The main entry: answers the queries, takes the shortcut for diagonal matrices, and hands all else to the driver.
#include "entry/entry.hpp"

#include "common/arithmetic.hpp"
#include "entry/diag.hpp"
#include "entry/driver.hpp"

namespace veldris {
namespace {

constexpr int interface_answer = 18, interface_mark = 23;

// Reads no scalar that the phase does not need: a caller that releases passes anything for them.
Call read_call(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
               const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
               const int* message_level, void* b, void* x, double* dparam) {
    // A null message level reads as 0 and, unlike the scalars fetched through read, does not mark
    // the call as lacking one.
    Call call{
        static_cast<void**>(handle), 0, iparam, dparam, message_level ? *message_level : 0, a, b, x, ia, ja, perm};
    // A null scalar becomes 0 and sets lacks_scalar. The |= keeps the mark when later scalars are
    // present, so one null among them is enough.
    const auto read = [&call](const int* scalar) {
        call.lacks_scalar |= !scalar;
        return scalar ? *scalar : 0;
    };
    call.phase = read(phase);
    if (call.phase == VELDRIS_RELEASE_ALL) return call;
    call.matrix_number = read(matrix_number);
    if (call.phase == VELDRIS_RELEASE_FACTOR) return call;
    call.max_fac_store = read(max_fac_store);
    call.mtype = read(mtype);
    call.n = read(neqns);
    // The number of right-hand sides is demanded only of a phase whose last digit is solve_digit.
    // In other phases a null nb leaves columns as it was and does not mark the call.
    if (last_digit(call.phase) == solve_digit)
        call.columns = read(nb);
    else if (nb)
        call.columns = *nb;  // for the report
    return call;
}

int answer(const Call& call) {
    const NoTraps quiet;
    const bool inverts = call.phase == VELDRIS_SELECTED_INVERSE;
    // The test for a null iparam must come before the subscript. A phase that is neither positive
    // nor the selected inverse never asks diagonal_way and goes straight to the driver.
    const bool direct = call.phase > 0 && call.iparam && call.iparam[VELDRIS_IPARAM_ITERATIVE] == 0;
    const DiagonalWay way = inverts || direct ? diagonal_way(call) : DiagonalWay::none;
    if (way == DiagonalWay::invert) return invert_diagonal(call);
    if (way == DiagonalWay::divide) return take_diagonal_shortcut(call);
    return drive(call);
}

}  // namespace
}  // namespace veldris

using namespace veldris;

void veldris_f_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
                const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
                const int* message_level, void* b, void* x, int* error, double* dparam) {
    int result;
    // Both queries are answered before read_call, so a caller asking them may pass null for all
    // else. A null phase falls through to read_call, which marks the call as lacking a scalar.
    if (phase && *phase == VELDRIS_QUERY_VERSION) {
        result = VELDRIS_VERSION;
    } else if (phase && *phase == VELDRIS_QUERY_INTERFACE) {
        result = interface_answer;
        if (iparam) iparam[VELDRIS_IPARAM_USE_ENTRIES] = interface_mark;
    } else {
        result = answer(read_call(handle, max_fac_store, matrix_number, mtype, phase, neqns, a, ia, ja, perm, nb,
                                  iparam, message_level, b, x, dparam));
    }
    if (error) *error = result;
}

// Goes to the driver directly: neither the two queries nor the ways for diagonal matrices apply
// here, so the result for a diagonal matrix comes from the general path.
void veldris_ccc_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
                  const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
                  const int* message_level, void* b, void* x, int* error, const void* /* marker of absent arrays */,
                  double* dparam) {
    const NoTraps quiet;
    const int result = drive(read_call(handle, max_fac_store, matrix_number, mtype, phase, neqns, a, ia, ja, perm, nb,
                                       iparam, message_level, b, x, dparam));
    if (error) *error = result;
}
