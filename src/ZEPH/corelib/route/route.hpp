// The iterative route: one phase of the main entry, served by a preconditioner and a Krylov method.
//
//     route.cpp                check, set up, solve; whatever is thrown becomes a status
//     kept_preconditioner.cpp  the kinds by number, and what later phases keep of earlier ones
//     checked_solve.cpp        one right-hand side, judged by its true residual
//     route_entries.cpp        the exported shell, with the preconditioner of the process
//
// Only the last touches state of the process, and nothing here ends it.
#pragma once

#include <optional>
#include <string>

#include "ZEPH/corelib/route/kept_preconditioner.hpp"

namespace veldris::zeph {

// The caller's arguments. The matrix counts from 1; only x is written, and b if it is to receive the solution.
struct RouteRequest {
    int phase;
    int n, mtype;
    bool complex;
    const int32_t *ia, *ja;
    const double* a;
    double *b, *x;
    int columns;
    bool solution_in_b;
    int expected_negative;
};

struct RouteOutcome {
    int status = 0;      // an error code of the main entry
    std::string reason;  // for it, if the log does not tell
    bool began_setup = false;
    SetupFigures setup;

    // Of several columns, the largest.
    struct Solve {
        int steps = 0;
        double relative_residual = 0;
        double bytes = 0;           // an estimate for the whole call
        std::optional<int> fill{};  // of ILDLT_PM
    };
    std::optional<Solve> solve;
};

// Does nothing for a phase without steps.
RouteOutcome run_route(zeph_pars& pars, KeptPreconditioner& kept, const RouteRequest& request) noexcept;

// Into the exported zephPars and zephInfo, under a lock.
void publish(const zeph_pars& pars, const RouteOutcome& outcome);

}  // namespace veldris::zeph
