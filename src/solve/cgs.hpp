// One step of conjugate gradients and of conjugate gradients squared, for one right-hand side, cut where the method
// needs the operator. Inner products never conjugate.
#pragma once

#include "common/vectors.hpp"

namespace veldris {

// x += alpha p, r -= alpha w, for w = A p. Changes nothing and returns false if p'w vanishes against rho.
template <class V>
bool advance_cg(const Vectors& vectors, V rho, double epsilon, V& alpha, V* x, V* r, const V* w, const V* p) {
    const V sigma = vectors.dot(p, w);
    if (!(100 * epsilon * modulus(rho) < modulus(sigma))) return false;
    const V step = alpha = rho / sigma;
    vectors.each([=](int64_t i) { x[i] += step * p[i], r[i] -= step * w[i]; });
    return true;
}

enum CgsBreakdown { no_breakdown = 0, rho_exploded, beta_vanished, sigma_vanished, alpha_vanished };

template <class V>
struct CgsCoefficients {
    V rho, rho_old, beta, alpha, last_beta, last_alpha, sigma;
};

template <class V>
struct CgsStep {
    static constexpr double largest_ratio = 1e15, least_beta = 1e-45, least_alpha = 1e-10;

    Vectors vectors;
    bool first;
    CgsCoefficients<V>& c;
    const V *r, *shadow;  // the preconditioned residual, and what it was at the start
    V *x, *q, *p, *v;     // q is 0 before the first step

    // The search direction p.
    CgsBreakdown direct() const {
        c.rho = vectors.dot(r, shadow);
        if (first) {
            c.beta = c.rho;
            vectors.each([*this](int64_t i) { p[i] = r[i]; });
            return no_breakdown;
        }
        if (modulus(c.rho) > largest_ratio * modulus(c.rho_old)) return rho_exploded;
        const V beta = c.beta = c.rho / c.rho_old;
        if (modulus(beta) < least_beta) return beta_vanished;
        vectors.each([*this, beta](int64_t i) { p[i] = r[i] + beta * (2. * q[i] + beta * p[i]); });
        return no_breakdown;
    }

    // Takes the operator times p in v, and leaves there what it has added to x.
    CgsBreakdown advance() const {
        c.sigma = vectors.dot(v, shadow);
        if (first ? c.sigma == V(0) : modulus(c.rho) > largest_ratio * modulus(c.sigma)) return sigma_vanished;
        const V alpha = c.alpha = c.rho / c.sigma, beta = c.beta;
        if (!first && modulus(alpha) < least_alpha) return alpha_vanished;
        vectors.each([*this, alpha, beta](int64_t i) {
            const V u = r[i] + beta * q[i], w = alpha * v[i];
            q[i] = u - w;
            v[i] = alpha * (2. * u - w);
            x[i] += v[i];
        });
        c.rho_old = c.rho;
        c.last_beta = beta;
        c.last_alpha = alpha;
        return no_breakdown;
    }
};

}  // namespace veldris
