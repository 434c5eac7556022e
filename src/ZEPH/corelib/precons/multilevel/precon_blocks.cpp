// BLOCKLU and BLOCKGS: relaxation over a grid of sparse blocks, with a preconditioner of its own for each diagonal
// block. BLOCKLU is the sweep forward, and keeps only the blocks that this reads.
#include <cstdio>
#include <numeric>

#include "ZEPH/corelib/matrices/blocks.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_hierarchy.hpp"
#include "common/export.hpp"
#include "zeph/ilu.h"

using namespace veldris;
using namespace veldris::zeph;

extern "C" const char* const own_relax_names[4] = {"GS", "JAC", "SGS", "SOR"};
VELDRIS_ALIAS(relax_names, own_relax_names)

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_blocklu"};

constexpr int count_slot = 0;                            // of ipar
constexpr int first_size_slot = 1;                       // of BLOCKLU's ipar
constexpr int relaxation_slot = 1, inner_kind_slot = 2;  // of BLOCKGS's ipar
constexpr int omega_slot = 0;                            // of its dpar

constexpr int inner_ilut = 7, inner_lu = 10;  // in the table of the kinds

// The given sizes; equal ones if all are 0. Blocks beyond the order would be empty: they are left out, since a grid has
// room for each pair of blocks.
Scratch<Index> block_sizes(const smat& a, const char* kind, int count, std::span<const int32_t> given) {
    if (count < 1) refuse("%s needs at least one block.", kind);
    given = given.first(std::min<size_t>(count, given.size()));
    if (std::ranges::all_of(given, [](int32_t size) { return size == 0; }))
        return equal_block_sizes(a.m, Index(count) > a.m ? 1 : count);
    if (std::ranges::min(given) < 0 || std::accumulate(given.begin(), given.end(), int64_t(0)) != a.m)
        refuse("%s: the block sizes do not add up to the order %u.", kind, a.m);
    return {given.begin(), given.end()};
}

class BlockSweeps {
public:
    BlockSweeps(const smat& a, std::span<const Index> sizes)
        : grid_(in_sparse_blocks(a, sizes)), starts_(sizes.size()), inner_(sizes.size()), rest_(new_vec(a.m)) {
        std::exclusive_scan(sizes.begin(), sizes.end(), starts_.begin(), Index(0));
    }

    const sbmat& grid() const { return *grid_; }

    // create() makes the preconditioner of one block; null is the identity.
    template <class Create>
    void set_up_diagonal(const char* kind, Create create) {
        for (Index k = 0; k < grid_->nblocks; ++k) {
            if (grid_->block_sizes[k] == 0) continue;
            smat* block = block_at(*grid_, k, k);
            if (!block) refuse("%s: diagonal block %u has no entry.", kind, k);
            inner_[k].reset(create());
            if (inner_[k] && !precon_setup(inner_[k].get(), block)) throw Refusal();
        }
    }

    void keep_lower_blocks() {
        const size_t count = grid_->nblocks;
        for (size_t i = 0; i < count; ++i)
            for (size_t j = i; j < count; ++j) discard(std::exchange(grid_->blocks[i * count + j], nullptr));
    }

    // y may be x.
    void relax(vec& y, const vec& x, int relaxation, double omega = 1) {
        here.require(x.n == y.n, "x->n == Minv_x->n");
        here.require(x.n == grid_->m, "A->m == x->n");
        copy(*rest_, x);
        const Index count = grid_->nblocks;
        for (Index k = 0; k < count; ++k)
            update(y, k, 0, relaxation == ZEPH_RELAX_JAC ? 0 : k, relaxation == ZEPH_RELAX_SOR ? omega : 1);
        if (relaxation == ZEPH_RELAX_SGS)
            for (Index k = count - 1; k-- > 0;) update(y, k, k + 1, count, 1);
    }

private:
    vec piece(const vec& v, Index k) const { return part(v, starts_[k], grid_->block_sizes[k]); }

    // Takes A_kj y_j from the right side of block k for `begin` <= j < `end`, and solves for y_k.
    void update(vec& y, Index k, Index begin, Index end, double omega) {
        vec rest = piece(*rest_, k), y_k = piece(y, k);
        for (Index j = begin; j < end; ++j)
            if (const smat* block = block_at(*grid_, k, j)) multiply(rest, *block, piece(y, j), -1, 1);
        precondition(y_k, inner_[k].get(), rest);
        if (omega != 1) scale(y_k, omega);
    }

    Owned<sbmat> grid_;
    Scratch<Index> starts_;
    Scratch<Owned<precon>> inner_;
    Owned<vec> rest_;  // x without the terms that have been taken from it
};

class BlockLu {
public:
    void set_up(precon& p, const smat& a) {
        here.debug("Setting up Block-LU preconditioner ...\n");
        sweeps_.reset();
        admit_matrix(a, "BLOCKLU", Admitted::real_and_finite);
        BlockSweeps sweeps(a,
                           block_sizes(a, "BLOCKLU", p.ipar[count_slot], std::span(p.ipar).subspan(first_size_slot)));
        sweeps.set_up_diagonal("BLOCKLU", [] { return precon_ilut_create_param(300, 1e-4); });
        sweeps.keep_lower_blocks();
        sweeps_ = std::move(sweeps);
    }

    bool is_set_up() const { return sweeps_.has_value(); }
    void apply(vec& out, const vec& in) { sweeps_->relax(out, in, ZEPH_RELAX_GS); }

private:
    std::optional<BlockSweeps> sweeps_;
};

precon* new_inner_preconditioner(int kind) {
    if (kind == inner_ilut) return precon_ilut_create_param(50, 1e-4);
    if (kind == inner_lu) return precon_lu_create();
    log_error("Preconditioner %s not supported.", kind_name(kind));
    return nullptr;
}

class BlockGs {
public:
    explicit BlockGs(std::span<const int32_t> sizes = {}) : sizes_(sizes.begin(), sizes.end()) {}

    void set_up(precon& p, const smat& a) {
        sweeps_.reset();
        record_ = &p;
        admit_matrix(a, "BLOCKGS", Admitted::real_and_finite);
        BlockSweeps sweeps(a, block_sizes(a, "BLOCKGS", p.ipar[count_slot], sizes_));
        sbmat_print_block_norms(&sweeps.grid());
        sweeps.set_up_diagonal("BLOCKGS", [&] { return new_inner_preconditioner(p.ipar[inner_kind_slot]); });
        sweeps_ = std::move(sweeps);
    }

    bool is_set_up() const { return sweeps_.has_value(); }

    void apply(vec& out, const vec& in) {
        const int relaxation = record_->ipar[relaxation_slot];
        if (relaxation < ZEPH_RELAX_GS || relaxation > ZEPH_RELAX_SOR) return log_error("Unknown method.");
        sweeps_->relax(out, in, relaxation, record_->dpar[omega_slot]);
    }

private:
    Scratch<int32_t> sizes_;
    const precon* record_ = nullptr;  // the relaxation may change after the setup
    std::optional<BlockSweeps> sweeps_;
};

}  // namespace

constinit const precon blocklu_class = class_record("BLOCKLU",
                                                    {.create = precon_blocklu_create,
                                                     .setup = precon_blocklu_setup,
                                                     .apply = precon_blocklu,
                                                     .free = Kind<BlockLu>::free},
                                                    {}, {3});

precon* precon_blocklu_create() { return Kind<BlockLu>::create(blocklu_class).release(); }

precon* precon_blocklu_create_param(int num_blocks, const int32_t* sizes) {
    here.require(num_blocks >= 0 && num_blocks < 5, "num_blocks < 5");
    precon* p = precon_blocklu_create();
    p->ipar[count_slot] = num_blocks;
    if (sizes) std::copy_n(sizes, num_blocks, p->ipar + first_size_slot);
    return p;
}

int precon_blocklu_setup(precon* P, smat* A) { return Kind<BlockLu>::setup(P, A); }
vec* precon_blocklu(vec* dst, precon* P, const vec* b) { return Kind<BlockLu>::apply(dst, P, b); }
void precon_blocklu_free(precon* P) { Kind<BlockLu>::free(P, -1); }

constinit const precon block_gs_class = class_record("BLOCKGS",
                                                     {.create = precon_block_gs_create,
                                                      .setup = precon_block_gs_setup,
                                                      .apply = precon_block_gs,
                                                      .free = Kind<BlockGs>::free},
                                                     {1}, {3, ZEPH_RELAX_GS, inner_lu});

precon* precon_block_gs_create() { return Kind<BlockGs>::create(block_gs_class).release(); }

precon* precon_block_gs_create_param(int num_blocks, const int32_t* sizes, int relax, double omega) {
    const char* relaxation = name_in(own_relax_names, relax);
    log_statistics("Setting up BLOCK GS preconditioner (%d, %s, %f)", num_blocks, relaxation, omega);
    Owned<precon> p = Kind<BlockGs>::create(block_gs_class, std::span(sizes, sizes ? std::max(num_blocks, 0) : 0));
    std::snprintf(p->name, sizeof p->name, "BLOCK-%s", relaxation);
    p->ipar[count_slot] = num_blocks;
    p->ipar[relaxation_slot] = relax;
    p->dpar[omega_slot] = omega;
    return p.release();
}

int precon_block_gs_setup(precon* P, smat* A) { return Kind<BlockGs>::setup(P, A); }
vec* precon_block_gs(vec* dst, precon* P, const vec* b) { return Kind<BlockGs>::apply(dst, P, b); }
void precon_block_gs_free(precon* P) { Kind<BlockGs>::free(P, -1); }
