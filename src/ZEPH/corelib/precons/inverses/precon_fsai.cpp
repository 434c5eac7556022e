// XFSAI and MFSAI: two arrangements of the parameters of one factorized approximate inverse (fsai.hpp).
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/inverses/fsai.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

namespace veldris::zeph {
namespace {

// Indexed by FsaiOptions::solution, so the order has to follow the XFSAI_ constants.
constexpr const char* solution_names[] = {"Lapack QR",       "Restricted LSQR",      "LSQR",
                                          "Normal Equation", "Sub-system iterative", "Sub-system direct"};
constexpr const char* pattern_names[] = {"Matrix Exponent", "Symbolic Inverse", "Approximate Symbolic Inverse"};
constexpr const char* pivot_names[] = {"Predetermined", "Predetermined/DELAYED", "Predetermined/NORM-monitoring",
                                       "Trial 11/22", "Trial 11/22 NORM-monitoring"};

// The same order holds for default_dpar and for the lists passed to create, which copies them from
// the front.
enum { drop_slot, fill_factor_slot, fill_exponent_slot, threshold_slot };  // of dpar, in both kinds

// The cast turns a negative number into a huge one, so a single comparison refuses both -1 and a
// number past the end. The names are looked up only after this test.
int choice(const precon& p, int slot, size_t choices, const char* what) {
    if (size_t(p.ipar[slot]) >= choices) refuse("%s has no %s %d.", p.name, what, p.ipar[slot]);
    return p.ipar[slot];
}

// The slots and value ranges of one kind, as FactorizedInverse and create expect them. Here the
// exponent is in ipar[2], the solution in ipar[3] and the pattern in ipar[4].
struct Xfsai {
    static constexpr Source source{"src/ZEPH/corelib/precon_xfsai"};
    enum { exponent_slot = 2, solution_slot, pattern_slot };  // of ipar

    static int solution(const precon& p) { return choice(p, solution_slot, std::size(solution_names), "solution"); }
    static int pattern(const precon& p) { return choice(p, pattern_slot, std::size(pattern_names), "pattern"); }
    // Null keeps the line about pivots out of the log.
    static const char* pivots(const precon&) { return nullptr; }
};

// Numbers its slots from 0 and admits one solution and one pattern, both stored as 0. Solution 0
// is shifted to XFSAI_LSQR, so that the shared code and solution_names see the common numbering.
struct Mfsai {
    static constexpr Source source{"src/ZEPH/corelib/precon_mfsai"};
    enum { exponent_slot, solution_slot, pattern_slot, pivots_slot };

    static int solution(const precon& p) { return XFSAI_LSQR + choice(p, solution_slot, 1, "solution"); }
    static int pattern(const precon& p) { return choice(p, pattern_slot, 1, "pattern"); }
    static const char* pivots(const precon& p) {
        return pivot_names[choice(p, pivots_slot, std::size(pivot_names), "pivot strategy")];
    }
};

// Runs before any factor is built. Pattern sizes are computed as i - first_column(i), so a row may
// begin at its own diagonal at the latest: row 3 may begin in column 3, which leaves it no entries
// before the pivot, but not in column 4.
void check(const FsaiOptions& options, const smat& a, const char* kind) {
    admit_matrix(a, kind, Admitted::real_and_finite);
    if (options.exponent < 0) refuse("%s: the exponent is %d.", kind, options.exponent);
    if (options.blocks && options.blocks->size != a.m) refuse("%s: the marks do not fit the matrix.", kind);
    if (!options.first_columns) return;
    if (options.first_columns->n != a.m) refuse("%s: the first columns do not fit the matrix.", kind);
    for (Index i = 0; i < a.m; ++i)
        if (options.first_column(i) > i) refuse("%s: row %d cannot begin in that column.", kind, int(i));
}

// Holds the factors between a set-up and the products that use them. The marks and first columns
// are plain pointers that the destructor leaves alone, and they are read again at every set-up, so
// they must live as long as set-ups may follow.
template <class Slots>
class FactorizedInverse {
public:
    FactorizedInverse(bitvec* blocks, perm* first_columns) : blocks_(blocks), first_columns_(first_columns) {}

    void set_up(const precon& p, const smat& a) {
        // The old product goes before the factor it was made from. Clearing both first also means
        // that a refused set-up leaves the object not set up, rather than with factors of an
        // earlier matrix.
        transposed_l_.reset();
        factors_ = {};
        const FsaiOptions options = announce(p);
        const Timer timer;
        Slots::source.require(!a.sym, "A->sym == 0");
        check(options, a, p.name);
        log_statistics(blocks_ ? "    Using prescribed 2x2 blocks." : "    NOT using prescribed 2x2 blocks!");
        factors_ = factorized_inverse(Slots::source, a, options);
        work_ = new_vec(a.m);
        // Made last, because is_set_up looks at this member alone: it turns true only once the
        // factors and the work vector exist.
        transposed_l_.emplace(*factors_.l, true);
        log_statistics("%s took %f secs.", p.name, timer.seconds());
    }
    bool is_set_up() const { return transposed_l_.has_value(); }

    // Computes L' (D (L in)) from right to left: `out` first holds L in, work_ then takes D times
    // that, and the last product overwrites `out`. Calls on one object share work_, so they must
    // not overlap.
    void apply(vec& out, const vec& in) {
        multiply(out, *factors_.l, in);
        multiply(*work_, *factors_.d, out);
        transposed_l_->multiply(out, *work_);
    }

private:
    FsaiOptions announce(const precon& p) const {
        // The values are matched to the fields by position, so this list has to follow the order
        // of declaration in FsaiOptions. A choice out of range is refused here, before anything is
        // logged.
        const FsaiOptions options{p.ipar[Slots::exponent_slot],
                                  Slots::pattern(p),
                                  Slots::solution(p),
                                  p.dpar[drop_slot],
                                  p.dpar[fill_factor_slot],
                                  p.dpar[fill_exponent_slot],
                                  p.dpar[threshold_slot],
                                  blocks_,
                                  first_columns_};
        log_statistics("Setting up %s preconditioner (%d, %.2f, %.2f, %.2f)...", p.name, options.exponent, options.drop,
                       options.fill_factor, options.fill_exponent);
        log_statistics("    Using %s solution.", solution_names[options.solution]);
        log_statistics("    Using %s pattern.", pattern_names[options.pattern]);
        if (const char* name = Slots::pivots(p)) log_statistics("    Using %s pivots.", name);
        log_statistics("    Pivot eps.: %.2e.", options.pivot_threshold);
        return options;
    }

    // The order l, d, blocks_, first_columns_ is therefore fixed, and new members belong behind
    // them.
    FsaiFactors factors_;  // callers find these four pointers behind the field M
    bitvec* blocks_;
    perm* first_columns_;
    std::optional<RepeatedProduct> transposed_l_;
    Owned<vec> work_;
};

using XfsaiKind = Kind<FactorizedInverse<Xfsai>>;
using MfsaiKind = Kind<FactorizedInverse<Mfsai>>;

// Stores the parameters without checking them; a bad choice shows up at set-up. dpar is filled
// from its first slot on, in the order of the list.
template <class Slots>
Owned<precon> create(const precon& record, bitvec* blocks, perm* first_columns, int exponent, int pattern, int solution,
                     std::initializer_list<double> dpar) {
    Owned<precon> p = Kind<FactorizedInverse<Slots>>::create(record, blocks, first_columns);
    p->ipar[Slots::exponent_slot] = exponent;
    p->ipar[Slots::pattern_slot] = pattern;
    p->ipar[Slots::solution_slot] = solution;
    std::ranges::copy(dpar, p->dpar);
    return p;
}

// Nothing but zero products is dropped, and a row i that begins in column 0 keeps at most sqrt(i)
// columns, so 20 in row 400.
constexpr std::initializer_list<double> default_dpar{0, 1, 0.5, 1e-4};

}  // namespace
}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

// One function serves as both the plain and the transposed product, because L' D L is symmetric
// when D is.
constinit const precon xfsai_class = class_record(
    "XFSAI", {precon_xfsai_create, precon_xfsai_setup, precon_xfsai_apply, precon_xfsai_apply, XfsaiKind::free});

precon* precon_xfsai_create() {
    return create<Xfsai>(xfsai_class, nullptr, nullptr, 2, XFSAI_MATRIX_EXPONENT, XFSAI_LSQR, default_dpar).release();
}

// The caller owns the record and gives it back through precon_xfsai_free. `blocks` and `first_col`
// may be null.
precon* precon_xfsai_create_param(bitvec* blocks, perm* first_col, int exponent, int pattern, int solution, double drop,
                                  double fill_factor, double fill_exp, double pivot_eps) {
    return create<Xfsai>(xfsai_class, blocks, first_col, exponent, pattern, solution,
                         {drop, fill_factor, fill_exp, pivot_eps})
        .release();
}

int precon_xfsai_setup(precon* P, smat* A) { return XfsaiKind::setup(P, A); }
vec* precon_xfsai_apply(vec* dst, precon* P, const vec* b) { return XfsaiKind::apply(dst, P, b); }
void precon_xfsai_free(precon* P) { XfsaiKind::free(P, -1); }

constinit const precon mfsai_class = class_record(
    "MFSAI", {precon_mfsai_create, precon_mfsai_setup, precon_mfsai_apply, precon_mfsai_apply, MfsaiKind::free});

precon* precon_mfsai_create() { return create<Mfsai>(mfsai_class, nullptr, nullptr, 2, 0, 0, default_dpar).release(); }

// The arguments come in another order than in precon_xfsai_create_param: the exponent stands
// first, and the pattern before the solution is preceded by the pivots.
precon* precon_mfsai_create_param(int exponent, bitvec* blocks, perm* first_col, int pivots, int pattern, int solution,
                                  double drop, double fill_factor, double fill_exp, double pivot_eps) {
    Owned<precon> p = create<Mfsai>(mfsai_class, blocks, first_col, exponent, pattern, solution,
                                    {drop, fill_factor, fill_exp, pivot_eps});
    // Set separately, since create fills only the slots that both kinds have.
    p->ipar[Mfsai::pivots_slot] = pivots;
    return p.release();
}

int precon_mfsai_setup(precon* P, smat* A) { return MfsaiKind::setup(P, A); }
vec* precon_mfsai_apply(vec* dst, precon* P, const vec* b) { return MfsaiKind::apply(dst, P, b); }
void precon_mfsai_free(precon* P) { MfsaiKind::free(P, -1); }
