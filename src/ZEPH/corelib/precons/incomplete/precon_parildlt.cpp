// PARILDLT: 1x1 pivots, node by node of a caller's tree of separators. A delayed pivot stays in its node, and each node
// estimates the inverse afresh. The nodes are eliminated in the order of their positions, which puts every part before
// its separator, and are reported level by level.
#include <bit>
#include <cstdio>

#include "ZEPH/corelib/precons/incomplete/inverse_growth.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// Factorizes a sparse symmetric matrix as LDL^T along a tree of separators and solves with the
// factor. CallersTree turns ddist, in groups of four numbers, into ranges of positions and refuses
// them unless they follow each other from 0 to n. TreeRun eliminates one range after another and
// leaves in each node the count of its delayed pivots, which the tree reports afterwards.
// parildlt_info keeps the factor with the permutation that connects it to the caller's positions,
// and the free functions at the end wrap it. A solve, or a request for L or D, needs a setup that
// has succeeded.
constexpr Source here{"src/ZEPH/corelib/precon_parildlt"};

enum IntSlot { estimator_slot = 4, unread_slot = 5 };

struct PositionRange {
    int64_t begin = 0, end = 0;

    bool is_empty() const { return begin == end; }
};

// Node i has the children 2i + 1 and 2i + 2.
class CallersTree {
public:
    enum class Role { absent, part, separator };
    struct Node {
        Role role = Role::absent;
        PositionRange range;
        Finding delayed;
    };

    // Only the first half of the tuples can split a node: of 7 tuples, 0 to 2 are read, and the
    // leaves get their ranges from their parents. The number of nodes is odd, so that both
    // children of the last node that can split exist: 4 tuples make 5 nodes, and node 1 has the
    // children 3 and 4.
    CallersTree(const perm& ddist, Index n) : tuples_(ddist.n / 4), nodes_(tuples_ / 2 * 2 + 1) {
        nodes_[0] = {Role::part, {0, n}, {}};
        for (Index i = 0; i < tuples_ / 2; ++i) {
            const std::span tuple = items(ddist).subspan(4 * size_t(i), 4);
            // A parent has a smaller number than its children, so a node already has its role when
            // its own tuple is read. Four times -1 leaves it an unsplit part, and the nodes below
            // it stay absent.
            if (nodes_[i].role == Role::absent || std::ranges::count(tuple, -1) == 4) continue;
            // The last number of a tuple is inclusive: with 0 4 8 9 the parts are 0 to 3 and 4 to
            // 7, and the separator is 8 to 9. Adding 1 in 64 bits keeps the largest int from
            // overflowing.
            nodes_[i] = {Role::separator, {tuple[2], int64_t(tuple[3]) + 1}, {}};
            nodes_[2 * i + 1] = {Role::part, {tuple[0], tuple[1]}, {}};
            nodes_[2 * i + 2] = {Role::part, {tuple[1], tuple[2]}, {}};
        }
        // An empty node has no pivots, and it would share its begin with a neighbour, which leaves
        // their order in the sort open.
        for (Index i = 0; i < nodes_.size(); ++i)
            if (!nodes_[i].range.is_empty()) by_position_.push_back(i);
        std::ranges::sort(by_position_, {}, [&](Index i) { return nodes_[i].range.begin; });
        if (tuples_ == 0 || !covers(n))
            refuse(Refusal{"ddist covers each position once"}, "The partition does not cover each position once.");
    }

    Node& operator[](Index i) { return nodes_[i]; }
    std::span<const Index> by_position() const { return by_position_; }  // the nodes that are not empty

    // The parts, then the separators from the lowest level up.
    void report(Index n) const {
        for (Index i = 0; i < nodes_.size(); ++i) {
            if (nodes_[i].role != Role::part) continue;
            std::printf("fact part %2d (%5d - %5d)\n", i, first(i), last(i));
            log_node(i);
        }
        // With 7 nodes the width goes 4, 2, 1, which visits the nodes 3 to 6, then 1 and 2, then
        // 0.
        for (size_t width = std::bit_floor(nodes_.size()); width > 0; width /= 2)
            for (Index i = width - 1; i < std::min(2 * width - 1, nodes_.size()); ++i)
                if (nodes_[i].role == Role::separator) report_separator(i, n);
    }

private:
    bool covers(Index n) const {
        int64_t covered = 0;
        for (Index i : by_position_) {
            // Each range must begin where the one before it ended, which rules out gaps and
            // overlaps. The second test catches a range that runs backwards, since only those with
            // equal ends were left out as empty.
            if (nodes_[i].range.begin != covered || nodes_[i].range.end < covered) return false;
            covered = nodes_[i].range.end;
        }
        return covered == n;
    }

    int first(Index i) const { return nodes_[i].range.begin; }
    // The end is exclusive, so an empty range is printed with a last position one below its first.
    int last(Index i) const { return nodes_[i].range.end - 1; }

    void report_separator(Index i, Index n) const {
        std::printf("unit prts %2d, %2d \n", 2 * i + 1, 2 * i + 2);
        std::printf("fact sepr %2d (%5d - %5d) (%.2f%%)\n\n", i, first(i), last(i), percent(last(i) + 1 - first(i), n));
        log_statistics("::  unit prts (%5d - %5d)", first(i), last(i));
        print_descendants(i);
        std::putchar('\n');
        log_statistics(":: setup sepr (%5d - %5d) from (%5d - %5d)", first(i), last(i), first(2 * i + 1),
                       last(2 * i + 2));
        log_node(i);
    }

    // In preorder, those that have a tuple.
    void print_descendants(Index i) const {
        if (nodes_[i].role != Role::separator) return;
        // The bound also keeps the recursion inside nodes_, which has at least as many places as
        // there are tuples.
        for (Index child = 2 * i + 1; child <= 2 * i + 2 && child < tuples_; ++child) {
            std::printf("%d ", child);
            print_descendants(child);
        }
    }

    void log_node(Index i) const {
        log_statistics("::  fact part (%5d - %5d)", first(i), last(i));
        log_statistics("Delayed scalar pivots:       %8d    (first: %d)", nodes_[i].delayed.count,
                       first_row(nodes_[i].delayed));
    }

    Index tuples_;
    Scratch<Node> nodes_;
    Scratch<Index> by_position_;
};

class TreeRun : PivotingRun<double> {
public:
    TreeRun(const PivotingSettings& settings, const smat& a, const perm& order, Index limit)
        : PivotingRun(settings, a, &order, limit), growth_(elimination_, settings, a.m, settings.drops_by_inverse()) {}

    Owned<ildlt_info> factorize(CallersTree& tree) {
        for (Index i : tree.by_position()) {
            // Climbs to the root: from node 5 this clears the ranges of 2 and 0. What an earlier
            // part has added to the estimates for a shared separator thus does not count in this
            // node.
            for (Index above = i; above > 0;) {
                above = (above - 1) / 2;
                growth_.forget(tree[above].range.begin, tree[above].range.end);
            }
            growth_.forget(tree[i].range.begin, tree[i].range.end);
            // Admitting no more than this node's range is what keeps a delayed pivot from moving
            // into a later node.
            elimination_.admit(tree[i].range.end);
            while (has_pivots()) settle_single(elimination_.form_column());
            // Moves the finding into the node and empties the counter, so that the next node
            // starts from zero.
            tree[i].delayed = std::exchange(counts_.delayed, {});
        }
        return elimination_.finish();
    }

private:
    void settle_single(double d) {
        const bool wants_delay = is_small(d, delay_small);
        if (wants_delay && try_to_delay()) return;
        if (wants_delay) complain_once("Delaying without Schur complement...  SHOULD NOT HAPPEN...");
        // Reached with wants_delay set only if the pivot could not be put off; it is then
        // perturbed like one that was small in the other mode.
        const double pivot = wants_delay || is_small(d, perturb_small) ? perturbed(d) : d;
        // The estimate has to be committed first, because the threshold for dropping in this
        // column is taken from growth_ on the next line.
        growth_.commit(growth_.try_out(pivot));
        elimination_.accept(pivot, {growth_.threshold(settings_, pivot), limit_});
    }

    InverseGrowth<double> growth_;
};

}  // namespace

struct parildlt_info {
public:
    parildlt_info(const perm* ddist = nullptr, perm* order = nullptr) : ddist_(ddist), order_(order) {}

    bool is_set_up() const { return bool(factor_); }

    void set_up(precon& p, const smat& a) {
        for (Index k = 0; ddist_ && k + 4 <= ddist_->n; k += 4)
            std::printf(" %5d %5d %5d %5d \n", ddist_->p[k], ddist_->p[k + 1], ddist_->p[k + 2], ddist_->p[k + 3]);
        factorize(p, a, ddist_);
    }

    void factorize(const precon& p, const smat& a, const perm* ddist) {
        // The old factor goes first, so that a run that ends early leaves the object not set up
        // instead of holding the factor of another matrix.
        factor_.reset();
        if (!ddist) refuse(Refusal{"ddist"}, "PARILDLT needs the partition `ddist'.");
        PivotingSettings settings = PivotingSettings::of(p);
        settings.compensation = 0;  // its slot has another meaning here
        settings.estimator = p.ipar[estimator_slot];
        log_statistics("Setting up incomplete LDL^T PARILDLT (drop: %4.1e, %4.1e;  1x1: %4.1e;) ...", settings.drop,
                       settings.fill, settings.small_pivot);
        const Timer timer;
        const Index limit = announce_thinning(here, settings, a);
        check_drop_style(settings.drop_style);
        if (!order_) give_up(Ending::no_ordering, "Need a `metis_partinf2' reordering and partitioning!");
        admit_matrix(a, this_ldlt, Admitted::real);

        CallersTree tree(*ddist, a.m);
        Owned<ildlt_info> factor = TreeRun(settings, a, *order_, limit).factorize(tree);
        // The inverse leads from a position to its row, and the factor's permutation from there to
        // the place of elimination. If row 7 has position 2 and is eliminated as number 3, delays_
        // leads from 2 to 3.
        delays_ = inverse_perm(*order_);
        compose(*delays_, *factor->perm);
        // Stored only after delays_ is complete, since is_set_up() looks at the factor alone.
        factor_ = std::move(factor);

        tree.report(a.m);
        log_blank_line();
        log_statistics("[PARILDLT finished.  nnz(L): xxx,  mat: %d  (%7.2f%%).]", a.nnz, percent(1, a.nnz));
        log_statistics("PARILDLT took %f secs.", timer.seconds());
    }

    void apply(vec& out, const vec& in) const {
        here.require(factor().L->m == in.n, "info->L->m == x->n");
        // These vectors are numbered like the rows of the matrix, so the factor's whole
        // permutation applies; solve() starts from the caller's positions and needs only delays_.
        solve_ldlt(factor(), out, in, factor().perm);
    }

    // p leads to the caller's positions.
    void solve(vec& x, const vec& b, const perm* p) const {
        if (!p) return solve_ldlt(factor(), x, b, delays_.get());
        // The factor's own work vector holds the reordered right-hand side and then the solution,
        // so two solves with p must not run at once on one factor.
        vec& ordered = *factor().work_y;
        scatter(ordered, b, *p);
        solve_ldlt(factor(), ordered, ordered, delays_.get());
        gather(x, ordered, *p);
    }

    Owned<smat> l() const { return in_callers_order(*plain_l(factor(), 0)); }
    Owned<smat> d() const { return in_callers_order(*plain_d(factor())); }
    perm* order() const { return order_; }

private:
    const ildlt_info& factor() const {
        here.require(is_set_up(), "the preconditioner is set up");
        return *factor_;
    }

    Owned<smat> in_callers_order(const smat& a) const {
        // The factors are stored in the order of elimination; undoing the delays numbers them by
        // the positions that ddist uses.
        return as_smat(permuted_arrays(a, true, inverse_perm(*delays_)->p));
    }

    // This and order_ stay the caller's: they are neither copied nor freed here, so they must
    // outlive their use in a setup.
    const perm* ddist_;
    perm* order_;
    Owned<ildlt_info> factor_;
    Owned<perm> delays_;  // from the caller's position to that in the factor
};

using TreeKind = Kind<parildlt_info>;

constinit const precon parildlt_class = class_record(
    "PARILDLT",
    {precon_parildlt_create, precon_parildlt_setup, precon_parildlt_apply, precon_parildlt_apply, TreeKind::free},
    {0.001, 10, 1e-8, 0.1}, {ZEPH_DROP_BY_DIAGONAL, ZEPH_FILL_MAX_AVERAGE, delay_small, 1});

precon* precon_parildlt_create() { return TreeKind::create(parildlt_class).release(); }

precon* precon_parildlt_create_param(const perm* ddist, int ipar5, int drop_style, int small_pivots, int ipar3,
                                     int strategy, int fill_strategy, perm* order, double drop, double small_pivot,
                                     double dpar3, double fill) {
    Owned<precon> p = TreeKind::create(parildlt_class, ddist, order);
    PivotingSettings{drop_style, fill_strategy, small_pivots, ipar3, 0, drop, fill, small_pivot, dpar3}.write_to(*p);
    // Has to follow write_to(), which stores the compensation, here 0, in the same slot.
    p->ipar[estimator_slot] = strategy;
    p->ipar[unread_slot] = ipar5;
    return p.release();
}

int precon_parildlt_setup(precon* P, smat* A) { return TreeKind::setup(P, A); }

// The partition given here serves this call only; the one from the creation stays for later
// setups.
void precon_parildlt_factorize(precon* P, const smat* A, const perm* ddist) {
    as_contract(here, [&] { TreeKind::object(P).factorize(*P, *A, ddist); });
}

vec* precon_parildlt_apply(vec* dst, precon* P, const vec* b) { return TreeKind::apply(dst, P, b); }

vec* parildlt_fw_bw_solve_ldlt(parildlt_info* info, vec* dst, const vec* b, const perm* p) {
    dst = given_or_new(dst, b->n, b->is_complex);
    info->solve(*dst, *b, p);
    return dst;
}

void precon_parildlt_free(precon* P) {
    here.require(P, "precon != NULL");
    TreeKind::free(P, -1);
}

void precon_parildlt_fact_free(parildlt_info* info) { TreeKind::drop(info); }
// The caller owns the matrices that this and the next function return, while get_perm hands out
// the caller's own permutation again.
smat* precon_parildlt_get_L(const precon* P) { return TreeKind::object(P).l().release(); }
smat* precon_parildlt_get_D(const precon* P) { return TreeKind::object(P).d().release(); }
perm* precon_parildlt_get_perm(const precon* P) { return TreeKind::object(P).order(); }
double precon_parildlt_get_mem(const precon*) { return -1; }
