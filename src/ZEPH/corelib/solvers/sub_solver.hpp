// The direct solver at the service of the iterative library. A SubSolver is the `state` of a direct_factorization, and
// calls the main entry as any program does, on a handle of its own. Most kinds need only
//
//     Owned<direct_factorization> exact = factorize_exactly(a);    // in the setup
//     solve_exactly(*exact, x, b);                                 // in the apply
//
// The matrix is borrowed, and read again only by the solves that refine or iterate. Its rows are sorted; diagonal
// entries may be missing. Order 0 is nothing to do. One thread at a time may use an object.
#pragma once

#include <array>
#include <optional>

#include "ZEPH/corelib/matrices/smat.hpp"
#include "common/phase.hpp"
#include "zeph/direct.h"

template <>
void veldris::destroy(direct_factorization* direct) noexcept;

namespace veldris::zeph {

// A caller's control arrays. If iparam(1) is 1 they replace the defaults, and receive the results.
struct Controls {
    int32_t* iparam = nullptr;
    double* dparam = nullptr;

    static Controls of(const precon& p) { return {p.caller_iparam, p.caller_dparam}; }
    bool apply() const { return iparam && iparam[VELDRIS_IPARAM_USE_ENTRIES] == 1; }
};

// Every step returns the direct solver's error code, and logs what it does and how it fails.
class SubSolver : public veldris_state {
public:
    // With the defaults for this matrix, and nothing analysed.
    static Owned<direct_factorization> create(smat& a);
    static SubSolver& of(const direct_factorization& direct);

    explicit SubSolver(direct_factorization& record);
    SubSolver(const SubSolver&) = delete;
    ~SubSolver();

    // iparam[index] has this value in all later steps, whatever the defaults and the caller's arrays say.
    void insist_on(int index, int32_t value) { insisted_[index] = value; }

    [[nodiscard]] int analyse(smat& a, Controls controls = {});
    [[nodiscard]] int analyse_as_set(smat& a);  // with the control arrays as they stand
    // Analyses first, unless a has the pattern of the last analysis. Fills the inertia fields of a. In a matrix with
    // one entry in each row, small numbers stand for zeros. With Listing::on, iparam is logged before and after.
    enum class Listing { off, on };
    [[nodiscard]] int factorize(smat& a, Controls controls = {}, Listing listing = Listing::off);
    void return_values(smat& a) const;  // those that have been factorized, small numbers included

    // x may be b.
    [[nodiscard]] int solve(vec& x, const vec& b);                             // never refined
    [[nodiscard]] int solve_transposed(vec& x, const vec& b);                  // likewise
    [[nodiscard]] int solve_refined(int columns, double* x, const double* b);  // as iparam(8) says
    [[nodiscard]] int iterate(vec& x, const vec& b);  // by CGS, for the values that the matrix has now

private:
    // iparam in the order in which it is written: the first only if the step does not take it as set, then the second,
    // and the direct solver's results. A solve changes single entries, and puts them back.
    void choose_options(const smat& a, Controls controls);
    void clear_for_step();
    struct Entry {
        int index;
        int32_t value;
    };
    int solve_with(std::initializer_list<Entry> entries, vec& x, const vec& b);

    void return_results(Controls controls) const;
    void copy_pattern(const smat& a);
    bool has_analysed(const smat& a) const;
    void read_values();
    void log_replaced_zeros() const;
    void release_analysis();
    int run_analysis(smat& a);
    int run(int phase, int columns = 1, double* x = nullptr, const double* b = nullptr);
    void log_factor() const;

    bool is_diagonal() const { return columns_.size() == size_t(order_); }  // perhaps with permuted columns

    direct_factorization& record_;
    std::array<std::optional<int32_t>, VELDRIS_PARAMETERS> insisted_;
    int order_ = 0;
    Scratch<int32_t> starts_, columns_;  // from 1, with every diagonal entry of symmetric storage
    Scratch<double> own_values_;         // if that added entries, or if the solves read the values
    double* values_ = nullptr;
    int analysed_type_ = 0;  // 0 without an analysis
};

// Ends a setup whose step has failed, like refuse(). Under a StopGuard a lack of memory is thrown as such.
void refuse_unless_done(int error);
// Ends the process with status 9 if the step has failed.
void stop_unless_done(int error);

Owned<direct_factorization> factorize_exactly(smat& a, Controls controls = {});  // refuses if it fails
void solve_exactly(const direct_factorization& direct, vec& x, const vec& b);    // stops if it fails

// The sub-solver of the record's field `direct`, which is made for this matrix if there is none.
SubSolver& direct_of(precon& p, smat& a);
void release_direct(precon& p);  // and clears both fields

}  // namespace veldris::zeph
