// All that a handle keeps between calls. Word 1 points at the control record, and so at the Solver that begins with it.
//
// Solves may overlap. They only read the analysis and their factor, borrow the work arrays, and write the control
// record at their very end under `record_lock`. Every other call has the handle to itself.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "entry/options.hpp"
#include "inverse/columns.hpp"
#include "solve/refine.hpp"

namespace veldris {

namespace zeph {
class KeptPreconditioner;
}

// Never changes, so that handles may share it.
struct Structure {
    Analysis analysis;
    SolvePlan plan;
    uint64_t fingerprint = 0;           // of the pattern
    bool marks_fit_schur_block = true;  // false if there are both, and they are different unknowns
};

// One factorization number.
struct Slot {
    static constexpr int fresh_step_limit = 4;  // too low for the factor to be worth keeping

    Factor factor;
    MatrixType type{};
    double seconds = 0;                       // that the factorization took
    int step_limit = fresh_step_limit;        // of the last CG or CGS iteration; under record_lock
    bool stale = false;                       // newer values have come, and the factor was kept as their preconditioner
    bool unreadable = false;                  // one of its files has failed; under record_lock
    std::optional<SupernodeColumns> columns;  // once the caller has asked for views of the factor

    bool valid() const { return factor.state == Factor::State::valid; }
};

struct SolveWork {
    SolveContext solves;
    RefinementContext refinement;
    Buffer right_sides;  // their copy, if x is b and they are needed again
};

class Solver : ControlRecord {
public:
    // For callers to read. What the library goes by is in the members below.
    ControlRecord& record() { return *this; }
    const ControlRecord& record() const { return *this; }

    // Null if the handle is not set up for the direct route.
    static Solver* of(void** handle);
    // Keeps nothing of what the handle holds but a preconditioner. Throws OutOfMemory and leaves it not set up then.
    static Solver& set_up(void** handle, int max_fac_store);
    static void release(void** handle);
    static void count_call(void** handle);
    ~Solver();

    // All that the iterative route keeps. A handle that has served no other has a Solver without room for a factor.
    static zeph::KeptPreconditioner* preconditioner_of(void** handle);  // null if there is none
    static zeph::KeptPreconditioner& add_preconditioner(void** handle);

    int capacity() const { return int(slots_.size()); }
    Slot& slot(int matrix_number) { return slots_[matrix_number - 1]; }
    const Slot& slot(int matrix_number) const { return slots_[matrix_number - 1]; }
    void update_factor_table(int matrix_number);
    void release_factor(int matrix_number);

    const Structure* structure() const { return structure_.get(); }  // null without an analysis
    // These two throw OutOfMemory, and leave the handle without an analysis then.
    void adopt(void** handle, std::shared_ptr<const Structure> structure);
    void share_analysis_of(void** source_handle, void** handle);
    // Behind the handle, in place of that of the analysis.
    void show_scaling(const Scaling& scaling);
    // With all factors and work arrays; the handle stays set up.
    void release_analysis(void** handle);

    // What the factor of that number takes, and the work arrays that came with it: the first factor brings most of
    // them, for all. Out of core, that includes what each call needs for a while.
    int64_t numerical_kilobytes(int matrix_number) const;

    Settings settings;  // of the last analysis or factorization
    FactorWorkspace workspace;
    mutable std::mutex record_lock;

private:
    friend class BorrowedWork;
    friend class NumericalMemory;
    explicit Solver(int capacity);
    static void* operator new(size_t bytes) { return allocate_bytes(bytes); }
    static void operator delete(void* memory, size_t bytes) { free_bytes(memory, bytes); }
    static Solver* held_by(void** handle);
    static Solver& install(void** handle, int capacity);
    void reset_record();
    void show_matching(const Analysis& analysis);
    void update_handle(void** handle);

    std::shared_ptr<const Structure> structure_;
    Array<Slot> slots_;
    Array<FactorRecord> factor_table_;
    Array<int> shown_matching_;
    Array<double> shown_scaling_;
    std::unique_ptr<zeph::KeptPreconditioner> preconditioner_;
    SolveWork spare_work_;
    std::atomic<bool> spare_taken_{false};
    Array<std::atomic<int64_t>> numerical_kilobytes_;  // by factorization number
};

// Whatever the handle gains or gives back while one lives counts for that factorization number.
class NumericalMemory {
public:
    NumericalMemory(Solver& solver, int matrix_number) : count_(solver.numerical_kilobytes_[matrix_number - 1]) {}
    ~NumericalMemory() { count_ += ledger_.held_kilobytes(); }

private:
    std::atomic<int64_t>& count_;
    const Ledger ledger_;
};

// The handle's work arrays, or new ones while another solve has those. They can be larger than x, so that a handle
// whose factor lies in files to save memory keeps none.
class BorrowedWork {
public:
    BorrowedWork(Solver& solver, const Factor& factor)
        : solver_(solver),
          borrowed_(!factor.in_files() && !solver.spare_taken_.exchange(true, std::memory_order_acquire)) {}
    ~BorrowedWork() {
        if (borrowed_) solver_.spare_taken_.store(false, std::memory_order_release);
    }
    BorrowedWork(const BorrowedWork&) = delete;
    BorrowedWork& operator=(const BorrowedWork&) = delete;

    SolveWork* operator->() { return borrowed_ ? &solver_.spare_work_ : &own_; }

private:
    Solver& solver_;
    const bool borrowed_;
    SolveWork own_;
};

// The analysis behind a handle; null if there is none, or no handle.
const Analysis* analysis_of(void* handle);

// False if the call's n contradicts the analysis it builds on: its arrays may then be shorter than n says.
bool size_is_credible(const Call& call);

}  // namespace veldris
