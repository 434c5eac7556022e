// Phase -22, once its input is checked. It has error codes and lines of its own, writes no report, and leaves the
// control arrays and the control record alone.
#include <cinttypes>

#include "entry/messages.hpp"
#include "entry/phases.hpp"
#include "entry/print.hpp"
#include "entry/upper_to_full.hpp"
#include "inverse/invert.hpp"

namespace veldris {
namespace {

class InversePhase {
public:
    InversePhase(const Call& call, Solver& solver)
        : call_(call),
          structure_(*solver.structure()),
          factor_(solver.slot(call.matrix_number).factor),
          threads_(usable_threads(call.iparam[VELDRIS_IPARAM_THREADS])) {}

    int run() {
        const double start = omp_get_wtime();
        const int error = attempt();
        if (call_.message_level == 1) print_times(start, omp_get_wtime());
        return error;
    }

private:
    int attempt() {
        try {
            std::optional<UpperToFull> expansion;
            if (call_.expands_inverse()) expansion.emplace(call_.pattern());
            const bool sound = invert_as_asked();
            if (expansion) expansion->expand(call_.type(), call_.ia, call_.ja, call_.a);
            if (sound) return 0;
            if (call_.message_level != 0)
                print_line(stderr, "[VELDRIS] *** error veldris: the selected inverse is not finite or not accurate");
        } catch (const FileFailure& file) {
            if (call_.message_level != 0) explain_file_failure(file);
        } catch (const std::bad_alloc&) {
            if (is_lu(factor_.rule)) print_lack_of_memory();
            if (call_.message_level != 0)
                print_line(stderr, "[VELDRIS] *** error veldris: the selected inversion lacks memory");
            return VELDRIS_ERROR_INVERSE_MEMORY;
        }
        return VELDRIS_ERROR_NUMERICAL;
    }

    bool invert_as_asked() {
        const int mode = call_.iparam[VELDRIS_IPARAM_INVERSE_KEEPS_FACTOR];
        if (mode < int(Keeping::nothing) || mode > int(Keeping::files)) return true;
        const Factorized system{structure_.analysis, structure_.plan, factor_};
        return invert(system, factor_, call_.pattern(), call_.a, Keeping(mode), threads_, times_);
    }

    void print_lack_of_memory() const {
        int64_t largest_block = 0;
        for (const Supernode& node : structure_.analysis.supernodes)
            largest_block = std::max(largest_block, int64_t(node.rows) * node.columns);
        print_line(stdout, " ALLOCATION ERROR TEMP_Z%12" PRId64 "%12d", largest_block, threads_);
    }

    void print_times(double start, double end) const {
        const auto print = [](const char* text, std::optional<double> from, std::optional<double> to) {
            if (to) print_line(stdout, " [VELDRIS]: %s %24.16E", text, *to - *from);
        };
        if (is_lu(factor_.rule)) return print("Time selected inversion           ", start, end);
        print("Time for inverse  preprocessing", start, times_.prepared);
        print("Time inverse factorization (nsup)", times_.prepared, times_.root_done);
        print("Time inverse factorization  (dom)", times_.root_done, times_.swept);
        print("Time inverse inversion           ", start, end);
    }

    const Call& call_;
    const Structure& structure_;
    Factor& factor_;
    const int threads_;
    InverseTimes times_;
};

}  // namespace

int run_selected_inversion(const Call& call, Solver& solver) { return InversePhase(call, solver).run(); }

}  // namespace veldris
