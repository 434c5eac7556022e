// Preconditioners as the solvers see them, and what a kind is made of.
//
// A kind is a class record of functions and default parameters. If it keeps data, that is an object K behind the field
// M, with a member apply(vec& out, const vec& in), and Kind<K> turns it into the record's functions. K is of one of two
// sorts:
//
// - The setup makes it, with the constructor K(precon&, smat&). See precon_diag.cpp.
// - It holds parameters that hosts read and change, so Kind<K>::create makes it, and it stays. Its member
//   set_up(precon&, smat&) replaces what the last one built, and is_set_up() tells whether it can be applied.
//
// A setup that cannot go on calls refuse("why"). K may also have:
//
//     int setup_result() const;                                what a setup that succeeds returns, instead of 1
//     static constexpr bool keeps_matrix = false;              the setup does not set the field A
//     void apply_transposed(vec& out, const vec& in);          for Kind<K>::apply_transposed
//
// A new kind is declared by ZEPH_PRECON_KIND in a header of include/zeph/, and named at the end of the table in
// precons.cpp, whose length stands in zeph/precon.h.
#pragma once

#include <strings.h>

#include <initializer_list>
#include <string_view>

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/precon.h"

template <>
void veldris::destroy(precon* p) noexcept;  // for good, through its kind's free function

namespace veldris::zeph {

inline constexpr Source precons_source{"src/ZEPH/corelib/precons"};
inline constexpr char no_transposed_apply[] = "Preconditioner doesn't support transposed solution.";

Owned<precon> new_precon(const precon& class_record);
Owned<precon> new_precon(const char* name);   // null if no kind has that name
const char* kind_name(int index);             // in the table of the kinds, or "UNKNOWN"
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
class Kind {
public:
    // A new record whose M is K(arguments...).
    template <class... Arguments>
    static Owned<precon> create(const precon& class_record, Arguments&&... arguments) {
        Owned<precon> p = new_precon(class_record);
        p->M = make(std::forward<Arguments>(arguments)...);
        return p;
    }

    // After a failure the record is as if it had never been set up: what served another matrix must not be applied.
    static int setup(precon* p, smat* a) {
        precons_source.require(p, "precon");
        precons_source.require(a, "A");
        return unless_refused([&] {
            if constexpr (keeps_matrix()) p->A = nullptr;
            if constexpr (stays) {
                object(p).set_up(*p, *a);
            } else {
                drop(std::exchange(p->M, nullptr));
                p->M = make(*p, *a);
            }
            if constexpr (keeps_matrix()) p->A = a;
            if constexpr (requires { &K::setup_result; }) return object(p).setup_result();
            return 1;
        });
    }

    static vec* apply(vec* out, precon* p, const vec* in) {
        out = output_for(out, p, in);
        object(p).apply(*out, *in);
        return out;
    }

    static vec* apply_transposed(vec* out, precon* p, const vec* in) {
        out = output_for(out, p, in);
        object(p).apply_transposed(*out, *in);
        return out;
    }

    static void free(precon* p, int phase) {
        precons_source.require(p, "precon");
        drop(p->M);
        free_record(p, phase);
    }

    static K& object(const precon* p) {
        precons_source.require(p, "precon");
        precons_source.require(p->M, "precon->M != NULL");
        return *static_cast<K*>(p->M);
    }

    // Frees what a field M points to.
    static void drop(void* kept) {
        if (kept) std::destroy_at(static_cast<K*>(kept));
        std::free(kept);
    }

private:
    static constexpr bool stays = requires { &K::set_up; };

    static constexpr bool keeps_matrix() {
        if constexpr (requires { K::keeps_matrix; }) return K::keeps_matrix;
        return true;
    }

    // In memory from malloc, like everything that hangs on a record.
    template <class... Arguments>
    static K* make(Arguments&&... arguments) {
        std::unique_ptr<K, void (*)(void*)> memory(new_array<K>(1), std::free);
        std::construct_at(memory.get(), std::forward<Arguments>(arguments)...);
        return memory.release();
    }

    static vec* output_for(vec* out, const precon* p, const vec* in) {
        [[maybe_unused]] const K& kept = object(p);
        precons_source.require(in, "b != NULL");
        if constexpr (stays) precons_source.require(kept.is_set_up(), "the preconditioner is set up");
        return given_or_new(out, in->n, in->is_complex);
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
