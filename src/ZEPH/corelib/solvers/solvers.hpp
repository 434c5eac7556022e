// The iterative methods as the library itself calls them. include/zeph/solver.h tells what each one does.
#pragma once

#include <optional>

#include "ZEPH/corelib/solvers/precons.hpp"
#include "zeph/solver.h"

namespace veldris::zeph {

// The arguments of a method, in the order of the exported functions.
struct Task {
    const smat* a;
    vec* x;
    vec* x_best;  // may be null, like m and record
    const vec* b;
    precon* m;
    int maxiter;
    int max_no_improve;
    int criterion;
    solver* record;
    double eps;

    const linop* op = nullptr;      // in the place of a
    double shift = 0;               // the matrix of the system is A - shift I
    std::optional<double> bound{};  // that |b - A x| / |b| has to meet exactly, whatever eps says
};

// What the entries of the method table ask for.
inline Task plain_task(const smat* a, vec* x, const vec* b, precon* m, int maxiter, solver* record, double eps) {
    return {a, x, nullptr, b, m, maxiter, maxiter, ZEPH_SC_RELATIVE_RESIDUAL, record, eps};
}

struct Result {
    int count;           // of steps, as the method's exported function returns it
    double relres;       // as it is reported: perhaps the method's own estimate
    double true_relres;  // of the x that it left
    bool converged;
    int status = 0;  // of symmetric QMR
    bool stopped_by_hook = false;
};

Result pcg(const Task& task);
Result bicgstab(const Task& task);
Result qmr(const Task& task);
Result sqmr(const Task& task);
Result gmres(const Task& task, int restart);
Result gmresdr(const Task& task, int restart);

}  // namespace veldris::zeph
