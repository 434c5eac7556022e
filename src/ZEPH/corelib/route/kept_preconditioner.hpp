// The preconditioner that lasts from one call of the iterative route to the next, and what it was made for.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <optional>

#include "ZEPH/corelib/solvers/precons.hpp"
#include "common/phase.hpp"
#include "zeph/route.h"

namespace veldris::zeph {

// A count that comes as a double.
inline int truncated(double count) {
    return std::isnan(count) ? 0 : int(std::clamp<double>(count, INT32_MIN, INT32_MAX));
}

struct SetupFigures {
    struct Inertia {
        int positive, negative, perturbed;
        double log_determinant;
    };
    std::optional<Inertia> inertia;
    std::optional<int> factor_entries;
    double bytes = 0;
};

class KeptPreconditioner {
public:
    static bool knows(int kind);

    precon* get() const { return precon_.get(); }
    int kind() const { return kind_; }
    std::optional<int> order() const { return shape_ ? std::optional<int>(shape_->order) : std::nullopt; }
    bool is_only_analysed() const { return only_analysed_; }
    bool serves_another(const smat& a) const { return shape_ && *shape_ != Shape(a); }

    // In every call, before all else. The preconditioner sees copies, which say nothing about the whole system.
    void renew_controls(const zeph_pars& pars);
    // Keeps nothing if it throws: a Refusal, or whatever a StopGuard makes of an ending.
    SetupFigures set_up(const zeph_pars& pars, smat& a, int phase);
    void release();

    // For the exported pointer, through which a host may take the preconditioner, and put its own in its place.
    void follow(precon* exported);

    std::mutex in_use;  // an apply writes work arrays, so solves that overlap take turns

private:
    struct Shape {
        explicit Shape(const smat& a) : order(a.m), symmetric(a.sym), complex(a.is_complex) {}
        bool operator==(const Shape&) const = default;
        Index order;
        bool symmetric, complex;
    };

    bool can_refresh(const zeph_pars& pars, int phase) const;

    Owned<precon> precon_;
    int kind_ = ZEPH_PRECON_NONE;
    std::optional<Shape> shape_;  // none if nothing is kept, or if it is the host's own
    bool only_analysed_ = false;
    std::array<int32_t, VELDRIS_PARAMETERS> iparam_{};
    std::array<double, VELDRIS_PARAMETERS> dparam_{};
};

}  // namespace veldris::zeph
