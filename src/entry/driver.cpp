// The frame of a call: release what the phase replaces, check the input, run the steps, and leave through one exit,
// where whatever was thrown becomes the error code and the control record, the messages and the dumps are written.
#include "entry/driver.hpp"

#include <stdexcept>

#include "entry/check.hpp"
#include "entry/diag.hpp"
#include "entry/dump.hpp"
#include "entry/iterative_route.hpp"
#include "entry/messages.hpp"
#include "entry/phases.hpp"
#include "entry/report.hpp"

namespace veldris {
namespace {

// The end of std::fill is exclusive, hence the + 1: the range runs from the peak up to and
// including the factor count. iparam may be null.
void clear_memory_counts(int* iparam) {
    if (iparam) std::fill(iparam + VELDRIS_IPARAM_PEAK_MEMORY, iparam + VELDRIS_IPARAM_FACTOR_MEMORY + 1, 0);
}

// Serves a single call. The steps report failure by throwing; run() turns that into fault_, and
// leave() turns fault_ into the status and writes the record.
class Driver {
public:
    // treat_as_any_matrix is for the inner driver of solve_in_passing. That driver sees the same
    // diagonal matrix, and would otherwise come back to solve_in_passing without end.
    enum class IfDiagonal { solve_apart, treat_as_any_matrix };

    explicit Driver(const Call& call, IfDiagonal if_diagonal = IfDiagonal::solve_apart)
        : call_(call), if_diagonal_(if_diagonal), solver_(Solver::of(call.handle)), start_(omp_get_wtime()) {}

    int run() {
        try {
            dispatch();
        } catch (const Complaint& complaint) {
            fault_ = fault_of(complaint);
        } catch (const Failure& failure) {
            fault_ = {.failure = failure};
        } catch (const FileFailure& file) {
            fault_ = {.failure = file_failed, .file = file};
        } catch (const OutOfMemory& lack) {
            // This exception alone knows how much was asked for; the two below are noted with 0
            // bytes.
            note_lack_of_memory(lack.bytes);
        } catch (const std::bad_alloc&) {
            note_lack_of_memory(0);
        } catch (const std::length_error&) {
            // Standard containers throw this when asked for more elements than they can ever hold,
            // so it counts as a lack of memory.
            note_lack_of_memory(0);
        }
        return leave();
    }

private:
    void dispatch() {
        check_presence(call_);
        switch (call_.phase) {
            case VELDRIS_RELEASE_ALL: return release_all();
            case VELDRIS_RELEASE_FACTOR: return release_factor();
            case VELDRIS_SELECTED_INVERSE: return invert();
            default: return run_steps();
        }
    }

    void release_all() {
        clear_memory_counts(call_.iparam);
        Solver::release(call_.handle);
        // leave() takes a null solver_ as nothing to record, and so does not touch the solver just
        // released.
        solver_ = nullptr;
    }

    void release_factor() {
        // With no solver there is no factor to release. That is no error, and the counts are
        // cleared all the same.
        if (!solver_) return clear_memory_counts(call_.iparam);
        check_factor_number(call_, *solver_);
        const NumericalMemory memory(*solver_, call_.matrix_number);
        solver_->release_factor(call_.matrix_number);
        ControlRecord& record = solver_->record();
        // The record is cleared, and not iparam: store_memory copies the one to the other on the
        // way out.
        record.mem_peak_kb = record.mem_kept_kb = record.mem_fact_kb = 0;
    }

    void invert() {
        check_inversion(call_, solver_);
        const NumericalMemory memory(*solver_, call_.matrix_number);
        status_ = run_selected_inversion(call_, *solver_);
    }

    void run_steps() {
        if (first_digit(call_.phase) == analysis_digit) {
            // The old analysis goes before the new input is checked, so a call rejected further
            // down has lost it already.
            if (solver_) solver_->release_analysis(call_.handle);
            // The defaults must be in place before check_scalars and read_settings look at iparam.
            if (call_.iparam[VELDRIS_IPARAM_USE_ENTRIES] == 0) fill_driver_defaults(call_.iparam, call_.mtype);
        } else if (solver_) {
            Solver::count_call(call_.handle);
        }
        check_scalars(call_, solver_);
        const DiagonalWay way = if_diagonal_ == IfDiagonal::solve_apart ? diagonal_way(call_) : DiagonalWay::none;
        if (way != DiagonalWay::none) return solve_diagonal(way);

        // Comes after the way out for diagonal matrices, so that these set up nothing in an empty
        // handle.
        if (!solver_) solver_ = &Solver::set_up(call_.handle, call_.max_fac_store);
        // From here on settings_ is filled, which also implies that solver_ is not null;
        // numerical_kilobytes relies on that. Earlier settings are passed on only if the handle
        // still has its analysis.
        settings_ = read_settings(call_, solver_->structure() ? &solver_->settings : nullptr);
        check_sequence(call_, *solver_);
        check_arrays(call_, *settings_);

        const Request request{call_, *settings_, *solver_, ledger_, journal_};
        if (call_.analyses()) run_analysis(request);
        // An analysis alone ends before a factorization number is touched.
        if (call_.phase == VELDRIS_ANALYSE) return;
        const NumericalMemory memory(*solver_, call_.matrix_number);
        run_factorization_and_solve(request);
    }

    // Whatever `answer` (entry.cpp) has not solved on the spot. Calls of veldris_ccc_ do not pass it.
    void solve_diagonal(DiagonalWay way) {
        // Ends the call with a Complaint if an argument is missing, before anything below reads
        // the arrays.
        require_pointers(way != DiagonalWay::complain);
        const bool divides = way == DiagonalWay::divide;
        if (!divides) check_phase_has_steps(call_);
        mark_as_diagonal(call_);
        // Phases that solve have their rows tested here on either way, but b is divided only for
        // `divide`. For the others this is the test ahead of solve_in_passing.
        if (const int row = call_.solves() ? run_diagonal(call_, divides) : 0) throw unusable_diagonal(row);
        solver_ = nullptr;  // nothing to record or to report
        if (!divides) status_ = solve_in_passing(call_);
    }

    // All three steps on a handle that lasts for this call: the caller's keeps nothing of a diagonal matrix.
    static int solve_in_passing(Call call) {
        // `call` is a copy, and its handle, iparam and dparam are replaced below, so the inner run
        // leaves the caller's own alone.
        void* handle[VELDRIS_HANDLE_WORDS] = {};
        int iparam[VELDRIS_PARAMETERS] = {};
        for (int entry : {VELDRIS_IPARAM_THREADS, VELDRIS_IPARAM_SOLUTION_IN_B, VELDRIS_IPARAM_TRANSPOSED,
                          VELDRIS_IPARAM_STAGE, VELDRIS_IPARAM_PARTIAL_SOLVE})
            iparam[entry] = call.iparam[entry];
        // The caller's partial solve counts only if iparam is in use. This must read the caller's
        // array, before call.iparam is pointed at the local one.
        if (call.iparam[VELDRIS_IPARAM_USE_ENTRIES] != 1) iparam[VELDRIS_IPARAM_PARTIAL_SOLVE] = 0;
        // With 0 here the inner run would fill in the driver's defaults over the entries just
        // copied.
        iparam[VELDRIS_IPARAM_USE_ENTRIES] = 1;
        iparam[VELDRIS_IPARAM_MATCHING] = is_unsymmetric(call.type());
        call.handle = handle;
        call.iparam = iparam;
        call.dparam = nullptr;
        call.phase = VELDRIS_ANALYSE_FACTORIZE_SOLVE;
        call.max_fac_store = call.matrix_number = 1;
        // The code is kept until the handle is released. As run() turns failures into a code, the
        // release is reached after those as well.
        const int error = Driver(call, IfDiagonal::treat_as_any_matrix).run();
        Solver::release(handle);
        return error;
    }

    // Of the factorization number that the call works on, if it got that far.
    int64_t numerical_kilobytes() const {
        const bool works_on_factor = settings_ && (call_.factorizes() || call_.solves());
        return works_on_factor ? solver_->numerical_kilobytes(call_.matrix_number) : 0;
    }

    void note_lack_of_memory(size_t bytes) {
        // The total is what was held plus what was lacking: 300 kB in the ledger, 500 kB of factor
        // and a request for 2048 bytes make 802 kB.
        fault_ = {.failure{Error::memory, -100 * int(ledger_.name())},
                  .bytes = int64_t(bytes),
                  .kilobytes = ledger_.held_kilobytes() + numerical_kilobytes() + kilobytes(bytes)};
        if (solver_) return;  // its record counts the memory
        // Without a solver, leave() stores no memory counts, so they are written to iparam from
        // here.
        clear_memory_counts(call_.iparam);
        call_.iparam[VELDRIS_IPARAM_PEAK_MEMORY] = saturated(fault_.kilobytes);
    }

    int leave() {
        // Declared outside the block below so that the lock lasts until the report is printed:
        // that reads the record, which another call on the same handle could change meanwhile.
        std::unique_lock<std::mutex> lock;
        const bool records = solver_ && call_.phase >= 0;
        if (records) {
            lock = std::unique_lock(solver_->record_lock);
            store_journal();
            store_memory();
        }
        // Without a fault, status_ keeps what the selected inversion or the solve in passing
        // returned.
        if (fault_.failure.error != Error::none) status_ = report_fault(call_, fault_);
        // A negative message level asks for a report too, but only in phases above 0: level -1
        // prints for phase 13 and not for phase 0.
        const bool wants_report = call_.phase > 0 ? call_.message_level != 0 : call_.message_level > 0;
        // Within a parallel region of the caller, only thread 0 prints.
        if (records && wants_report && omp_get_thread_num() == 0) print_report(call_, *solver_, journal_);
        return status_;
    }

    void store_journal() {
        const double now = omp_get_wtime();
        // The time that no step accounts for: 5 s in total with steps of 2 s and 2.5 s leave 0.5
        // s. The sum must be taken before `rest` and `total` are entered, or they would be
        // subtracted as well.
        double rest = now - start_;
        for (const auto& seconds : journal_.seconds) rest -= seconds.value_or(0);
        journal_[Step::rest] = std::max(rest, 0.);
        journal_[Step::total] = now - start_;
        // Releases, inversions and calls with rejected scalars end here and leave the stored
        // settings and timings of earlier calls.
        if (!settings_) return;

        ControlRecord& record = solver_->record();
        store_settings(call_, *settings_, record);
        TimingArea& timing = record.timing;
        // Steps that did not run in this call keep their time from an earlier one.
        for (int step = 0; step < step_count; ++step)
            timing.seconds[step] = journal_.seconds[step].value_or(timing.seconds[step]);
        // This field has two uses: the relative residual if one was computed, and the clock time
        // otherwise.
        timing.stamp = journal_.relative_residual.value_or(now);
        record.nref_steps = journal_.correction_steps;
        if (const auto& pivots = journal_.pivots) {
            record.nperturbed = pivots->perturbed;
            record.npos = pivots->positive;
            record.nneg = pivots->negative;
            // The logarithm is complex: its imaginary part is the phase of the determinant, its
            // real part the logarithm of the absolute value.
            timing.determinant_phase = pivots->log_determinant.imag();
            timing.log_determinant = pivots->log_determinant.real();
        }
        if (const auto& iteration = journal_.iteration) {
            solver_->slot(call_.matrix_number).step_limit = record.cgs_step_limit = iteration->step_limit;
            record.cgs_checkpoint = iteration->checkpoint;
        }
        if (fault_.file) solver_->slot(call_.matrix_number).unreadable = true;
        const bool succeeded = fault_.failure.error == Error::none;
        // After a success this is set only by an analysis alone. After a failure it is set only if
        // an iteration was recorded.
        record.refactor = succeeded ? call_.phase == VELDRIS_ANALYSE : journal_.iteration.has_value();
        // A residual is handed out even if the call failed later. A successful call without one
        // hands out the clock time, unless it only analysed.
        if (journal_.relative_residual || (succeeded && call_.phase != VELDRIS_ANALYSE))
            call_.set_dparam(VELDRIS_DPARAM_RELATIVE_RESIDUAL, timing.stamp);
    }

    // The analysis has stored its own counts, unless it failed. Its estimate of iparam(17) stands until there is a
    // factor, or memory was lacking for one.
    void store_memory() {
        if (!call_.iparam) return;
        ControlRecord& record = solver_->record();
        // No structure after an analysing phase means that the analysis failed. The peak is then
        // the larger of what the ledger saw and what the failed request would have needed.
        if (call_.analyses() && !solver_->structure()) {
            record.mem_peak_kb = saturated(std::max(ledger_.peak_kilobytes(), fault_.kilobytes));
        } else if (call_.iparam[VELDRIS_IPARAM_KEEP_ESTIMATE] >= 0) {
            const int64_t lacking = fault_.failure.error == Error::memory ? kilobytes(fault_.bytes) : 0;
            const int64_t wanted = numerical_kilobytes() + lacking;
            // Zero means that there is neither a factor nor a failed request, so the estimate is
            // not overwritten.
            if (wanted > 0) record.mem_fact_kb = saturated(wanted);
        }
        call_.iparam[VELDRIS_IPARAM_PEAK_MEMORY] = record.mem_peak_kb;
        call_.iparam[VELDRIS_IPARAM_KEPT_MEMORY] = record.mem_kept_kb;
        call_.iparam[VELDRIS_IPARAM_FACTOR_MEMORY] = record.mem_fact_kb;
    }

    const Call& call_;
    const IfDiagonal if_diagonal_;
    // Null until the handle is set up, and again once there is nothing to record.
    Solver* solver_;
    const double start_;
    Ledger ledger_;
    std::optional<Settings> settings_;  // once the scalars are accepted
    Journal journal_;
    Fault fault_{};
    int status_ = 0;
};

}  // namespace

// Since this is noexcept, an exception that run() does not catch ends the program.
int drive(const Call& call) noexcept {
    const Dumps dumps;
    // The matrix and right-hand sides are written first, because the call may overwrite them with
    // the inverse or the solution.
    dumps.write_matrix(call);
    if (call.phase != VELDRIS_SELECTED_INVERSE && call.iparam && call.iparam[VELDRIS_IPARAM_ITERATIVE] == 1)
        return take_iterative_route(call);
    const int error = Driver(call).run();
    dumps.write_solution(call);
    return error;
}

}  // namespace veldris
