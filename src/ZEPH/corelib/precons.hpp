// Preconditioners as the solvers see them, and what a kind is made of.
//
// A kind is a class record of functions and default parameters. If it keeps data, that is an object K behind the field
// M, with a constructor K(precon&, smat&) as the setup and a member apply(vec& out, const vec& in); Kind<K> turns it
// into the record's functions (see precon_diag.cpp). A kind that gets a source of its own leaves
// precon_unavailable.cpp; the table of names needs no change.
#pragma once

#include <strings.h>

#include <initializer_list>
#include <string_view>

#include "ZEPH/corelib/smat.hpp"
#include "zeph/precon.h"

template <>
void veldris::destroy(precon* p) noexcept;  // for good, through its kind's free function

namespace veldris::zeph {

inline constexpr Source precons_source{"src/ZEPH/corelib/precons"};
inline constexpr char no_transposed_apply[] = "Preconditioner doesn't support transposed solution.";

Owned<precon> new_precon(const precon& class_record);
Owned<precon> new_precon(const char* name);   // null if no kind has that name
Owned<precon> with_options(Owned<precon> p);  // for the kinds that begin with a matching

// out = inv(M) in, where no preconditioner is the identity; out is not in. Relaxation kinds start from what their
// output holds, so these clear it first: a Krylov method needs the same operator in every step.
void precondition(vec& out, precon* p, const vec& in);
void precondition_transposed(vec& out, precon* p, const vec& in);

inline const char* name_of(const precon* p) { return p ? p->name : "no"; }

// Frees the record and its options, but not M.
void free_record(precon* p, int phase = -1);

struct Operations {
    decltype(precon::create) create;
    decltype(precon::setup) setup;
    decltype(precon::apply) apply;
    decltype(precon::apply_trans) apply_trans = nullptr;
    decltype(precon::free) free = free_record;
};

constexpr precon class_record(std::string_view name, Operations operations, std::initializer_list<double> dpar = {},
                              std::initializer_list<int32_t> ipar = {}) {
    precon record{};
    std::ranges::copy(name, record.name);
    record.create = operations.create;
    record.setup = operations.setup;
    record.apply = operations.apply;
    record.apply_trans = operations.apply_trans;
    record.free = operations.free;
    std::ranges::copy(dpar, record.dpar);
    std::ranges::copy(ipar, record.ipar);
    return record;
}

template <class K>
struct Kind {
    // The old object goes only when the new one stands.
    static int setup(precon* p, smat* a) {
        precons_source.require(p, "precon");
        precons_source.require(a, "A");
        K fresh(*p, *a);
        K* kept = std::construct_at(new_array<K>(1), std::move(fresh));
        drop(std::exchange(p->M, kept));
        p->A = a;
        return 1;
    }

    static vec* apply(vec* out, precon* p, const vec* in) {
        precons_source.require(p, "precon");
        precons_source.require(in, "b != NULL");
        precons_source.require(p->M, "precon->M != NULL");
        out = given_or_new(out, in->n, in->is_complex);
        static_cast<K*>(p->M)->apply(*out, *in);
        return out;
    }

    static void free(precon* p, int phase) {
        precons_source.require(p, "precon");
        drop(p->M);
        free_record(p, phase);
    }

private:
    static void drop(void* object) {
        if (object) std::destroy_at(static_cast<K*>(object));
        std::free(object);
    }
};

// The index of the entry of a table that has this name in any case, or -1.
template <class Entry, int Size>
int find_name(const Entry (&table)[Size], const char* name) {
    for (int k = 0; name && k < Size; ++k)
        if (strcasecmp(table[k].name, name) == 0) return k;
    return -1;
}

}  // namespace veldris::zeph
