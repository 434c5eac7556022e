// The records ildlt_info and ildlt_stpiv_info as the field M of a preconditioner, and the exported functions on them.
#pragma once

#include <cstring>

#include "ZEPH/corelib/precons/incomplete/pivoting.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

namespace veldris::zeph {

// common_fields and set_common_fields copy 80 raw bytes between the two records. The sizes are
// pinned here, but not the order of the fields within those bytes, so a change to one record has
// to be repeated in the other.
static_assert(sizeof(ildlt_info) == 80 && sizeof(ildlt_stpiv_info) == 104);
// The fields that only ildlt_stpiv_info has begin at byte 80, right behind the shared ones. A copy
// of the shared part therefore leaves the last 24 bytes alone.
static_assert(offsetof(ildlt_stpiv_info, n_pos_eig) == sizeof(ildlt_info));

// Both records begin with the same fields.
template <class Info>
ildlt_info common_fields(const Info& info) {
    // The copy is shallow: its pointers are those of the record. If something is freed or replaced
    // through the copy, the copy has to be written back.
    ildlt_info fields;
    std::memcpy(&fields, &info, sizeof fields);
    return fields;
}
template <class Info>
void set_common_fields(Info& info, const ildlt_info& fields) {
    // Whatever lies behind the shared fields in a larger record keeps its value, so a kind has to
    // fill in its own fields itself.
    std::memcpy(&info, &fields, sizeof fields);
}

// The record takes the factor over, whatever its fields held. A permutation that is there receives the new order.
template <class Info>
void hand_over(Info& info, Owned<ildlt_info> factor) {
    // Emptying *factor moves its pointers out, so that the end of its owner does not free what the
    // record is about to hold.
    ildlt_info fields = std::exchange(*factor, {});
    // The whole shared part is overwritten below, so the caller's target has to be carried across
    // first.
    fields.compens_target = info.compens_target;
    if (info.perm) {
        // The exchange puts the caller's array into the record and the factor's own permutation
        // into `order`, which frees it at the end of the block, after the copy. The caller's array
        // must have room for the whole order, and its starting order is lost.
        const Owned<perm> order(std::exchange(fields.perm, info.perm));
        std::ranges::copy(items(*order), info.perm->p);
        // The array still belongs to the caller, so a later clear_factor must not free it.
        fields.owns_perm = 0;
    }
    set_common_fields(info, fields);
}

// Method has the type Info, the PivotingNames `names`, and factorize(Info&, const PivotingSettings&, const smat&).
template <class Method, class Info = typename Method::Info>
class PivotingRecord : public Info {
public:
    // Info{} sets every field to zero, so L is null and is_set_up() false until a setup succeeds.
    // Target and permutation are kept as bare pointers and have to outlive this object.
    PivotingRecord(vec* target = nullptr, ::perm* start = nullptr) : Info{} {
        this->compens_target = target;
        this->perm = start;
    }
    // A copy would hold the same pointers, and both destructors would free them.
    PivotingRecord(const PivotingRecord&) = delete;
    ~PivotingRecord() { clear(*this); }

    void set_up(precon& p, const smat& a) {
        // Frees the factor of an earlier setup, so that a preconditioner can be set up again. The
        // slot is zeroed as well, and if factorize does not return, it stays 0 and the record has
        // no L.
        clear(*this);
        p.ipar[entries_slot] = 0;
        PivotingSettings settings = PivotingSettings::of(p);
        // of() cannot know the target, which has no slot and lives in the record.
        settings.target = this->compens_target;
        // Has to leave L in the record, because setup_result() reads it straight afterwards.
        Method::factorize(*this, settings, a);
        p.ipar[entries_slot] = setup_result();
    }
    bool is_set_up() const { return this->L; }
    // L is stored without its diagonal, so a diagonal matrix gives 0 entries. The result is then
    // 1, which keeps a successful setup apart from the 0 written before it.
    int setup_result() const { return std::max(saturated(this->L->nnz), 1); }

    void apply(vec& out, const vec& in) const {
        Method::names.source.require(this->L->m == in.n, "info->L->m == x->n");
        solve_ldlt(fields(), out, in, this->perm);
    }

    // A view that owns nothing: its pointers hold only until the next set_up or the end of the
    // record.
    ildlt_info fields() const {
        Method::names.source.require(is_set_up(), "info->L != NULL");
        return common_fields<Info>(*this);
    }

    // Two each of the vectors of pivots, of the work vectors and of the permutations; L; and the records of all.
    double bytes() const {
        const double n = this->L ? this->L->n : 0, entries = this->L ? this->L->nnz : 0;
        const double order = this->work_x ? this->work_x->n : 0;
        // An entry of L takes 12 bytes, a double and a column number. For n = order = 1000 and
        // 5000 entries the terms are 16048 + 16048 + 8032 + 64112 = 104240, plus the record. The
        // sum is formed in double, so large factors do not overflow it.
        return 2 * (8 * n + 24) + 2 * (8 * order + 24) + 2 * (4 * order + 16) + 4 * (3 * entries + n + 28) +
               sizeof(Info);
    }

    // Static, so that the exported fact_free can use it on a bare Info. clear_factor works on a
    // copy, and without writing that back the record would keep pointers to freed memory.
    static void clear(Info& info) {
        ildlt_info fields = common_fields(info);
        clear_factor(fields);
        set_common_fields(info, fields);
    }

private:
    // Lies clear of ipar[0] to ipar[4], which hold the settings, so storing the result does not
    // disturb the next setup.
    static constexpr int entries_slot = 7;
};

template <class Method>
Owned<precon> new_pivoting_precon(const precon& class_record, const PivotingSettings& settings, vec* target,
                                  perm* start) {
    // The target comes from the argument, not from settings.target. Of the settings only the nine
    // with slots reach p, so kappa, the estimator and leaves_schur are not passed on by this
    // route.
    Owned<precon> p = Kind<PivotingRecord<Method>>::create(class_record, target, start);
    settings.write_to(*p);
    return p;
}

}  // namespace veldris::zeph

// All that zeph/ildlt.h declares with ZEPH_ILDLT_FUNCTIONS, but the solves with one triangle and the split.
#define PIVOTING_KIND(kind, NAME, Method, diagonal_of_l)                                                         \
    using Method##Kind = Kind<PivotingRecord<Method>>;                                                           \
    constinit const precon kind##_class = class_record(                                                          \
        NAME,                                                                                                    \
        {precon_##kind##_create, precon_##kind##_setup, precon_##kind##_apply, precon_##kind##_apply,            \
         Method##Kind::free},                                                                                    \
        {0.001, 10, 1e-8, 0.1}, {ZEPH_DROP_BY_DIAGONAL, ZEPH_FILL_MAX_AVERAGE, delay_small, neighbour_pairs});   \
    precon* precon_##kind##_create() { return Method##Kind::create(kind##_class).release(); }                    \
    int precon_##kind##_setup(precon* P, smat* A) { return Method##Kind::setup(P, A); }                          \
    vec* precon_##kind##_apply(vec* dst, precon* P, const vec* b) { return Method##Kind::apply(dst, P, b); }     \
    void precon_##kind##_free(precon* P) {                                                                       \
        Method::names.source.require(P, "precon != NULL");                                                       \
        Method##Kind::free(P, -1);                                                                               \
    }                                                                                                            \
    smat* precon_##kind##_get_L(const precon* P) {                                                               \
        return plain_l(Method##Kind::object(P).fields(), diagonal_of_l).release();                               \
    }                                                                                                            \
    smat* precon_##kind##_get_D(const precon* P) { return plain_d(Method##Kind::object(P).fields()).release(); } \
    perm* precon_##kind##_get_perm(const precon* P) { return Method##Kind::object(P).perm; }                     \
    double precon_##kind##_get_mem(const precon* P) { return Method##Kind::object(P).bytes(); }                  \
    vec* kind##_fw_bw_solve_ldlt(Method::Info* info, vec* dst, const vec* b, const perm* p) {                    \
        dst = given_or_new(dst, b->n, info->work_x->is_complex);                                                 \
        solve_ldlt(common_fields(*info), *dst, *b, p);                                                           \
        return dst;                                                                                              \
    }                                                                                                            \
    void precon_##kind##_fact_free(Method::Info* info) {                                                         \
        if (info) PivotingRecord<Method>::clear(*info);                                                          \
        std::free(info);                                                                                         \
    }
