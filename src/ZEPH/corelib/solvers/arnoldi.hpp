// The Arnoldi process under both GMRES methods. With an operator B it keeps
//
//     B V(:, 0..k-1) = V(:, 0..k) H,      the residual at the start of the cycle = V g,
//
// so that the best correction V y minimises |g - H y|. H is a Hessenberg matrix, except that a deflated restart begins
// with a full block of columns.
#pragma once

#include "ZEPH/corelib/solvers/krylov.hpp"

namespace veldris::zeph {

using Coordinates = Scratch<double>;

// Orthonormal vectors of one length. Each is allocated when it is first needed, and kept for the next cycle.
class Basis {
public:
    explicit Basis(Index length) : length_(length) {}

    size_t size() const { return size_; }
    const vec& operator[](size_t k) const { return *vectors_[k]; }
    void clear() { size_ = 0; }

    // Fill next(), then take it in with append(), which returns the coordinates that it had. The last of them is 0, or
    // a rounding error, if it brought nothing new; the basis is then of no further use.
    vec& next();
    Coordinates append();

    Coordinates project(const vec& v) const;          // V' v
    void add_to(vec& v, const Coordinates& y) const;  // v += V y
    void transform(const Basis& combinations);        // V = V P, with these as the columns of P

private:
    Coordinates sweep(const vec& v, const Coordinates& y, double sign, size_t projected) const;

    Index length_;
    size_t size_ = 0;
    Scratch<Owned<vec>> vectors_;
};

// The small problem min |g - H y|, brought to triangular form by plane rotations as its columns arrive.
class ProjectedProblem {
public:
    ProjectedProblem() = default;
    explicit ProjectedProblem(Coordinates g) : g_(std::move(g)) {}

    bool add_column(const Coordinates& h);  // false, and nothing changes, if it would make the triangle singular
    const Scratch<Coordinates>& columns() const { return columns_; }  // of H, without the zeros at their ends
    double residual_norm() const;
    Coordinates solve() const;

private:
    struct Rotation {
        size_t row;  // and the one after it
        double c, s;
        void apply(Coordinates& v) const;
    };

    Coordinates g_;
    Scratch<Coordinates> columns_, triangle_;
    Scratch<Rotation> rotations_;
    double largest_column_ = 0;
};

struct Arnoldi {
    enum class End {
        full,       // the cycle has its length
        exhausted,  // the space is invariant
        singular,   // so is it, and B is singular on it
        estimate,   // the projected problem meets the criterion, which means little if B is not linear
        stopped,    // the run is over: stagnated or out of steps
    };

    void start(const vec& r);  // a plain restart

    // Steps until H has `length` columns. apply(w, v) makes w = B v; stagnates() is asked after each step.
    template <class Apply, class Stagnates>
    End cycle(size_t length, const char* method, Apply apply, Stagnates stagnates) {
        End end = End::full;
        while (end == End::full && problem.columns().size() < length) {
            vec& w = basis.next();
            apply(w, basis[basis.size() - 1]);
            end = extend();
            if (run.meets_criterion()) return End::estimate;
            if (steps >= run.task.maxiter || stagnates()) return End::stopped;
            run.log_step(method, steps);
        }
        return end;
    }
    End extend();

    // Takes the norm of the residual computed anew after a cycle, and tells whether another one can get further.
    bool goes_on(End end, double residual_norm);

    Run& run;
    Basis basis{run.b.n};
    ProjectedProblem problem{};
    int steps = 0;
    double norm_at_restart = run.residual_norm();
};

}  // namespace veldris::zeph
