#include "ZEPH/corelib/solvers/arnoldi.hpp"

#include "ZEPH/corelib/basics/loops.hpp"
#include "common/simd.hpp"

namespace veldris::zeph {
namespace {

// The basis is worked on in pieces of so many rows: a hundred vectors then stay in a core's cache between two passes.
constexpr int64_t rows_per_piece = 1024;

// A part of a column below this times the whole is a rounding error.
constexpr double negligible = 1e-14;

double length_of(std::span<const double> v) { return norm(borrow(const_cast<double*>(v.data()), v.size())); }

void add_multiple(double* __restrict to, double factor, const double* __restrict v, int64_t count) {
    for (int64_t i = 0; i < count; ++i) to[i] += factor * v[i];
}

// Some rows of Count vectors. Memory delivers several streams at once much faster than one after the other.
template <int Count>
struct Group {
    const double* v[Count];
    int64_t rows;

    void add_to(double* __restrict to, const double* y, double sign) const {  // to += sign V y
        double factors[Count];
        for (int k = 0; k < Count; ++k) factors[k] = sign * y[k];
        for (int64_t i = 0; i < rows; ++i) {
            double sum = to[i];
            for (int k = 0; k < Count; ++k) sum += factors[k] * v[k][i];
            to[i] = sum;
        }
    }

    template <class Isa>
    void project(Isa, const double* w, double* y) const {  // y = V' w
        using Lanes = Vector<double, Isa>;
        constexpr int width = sizeof(Lanes) / sizeof(double);
        Lanes parts[Count] = {};
        int64_t i = 0;
        for (; i + width <= rows; i += width)
            for (int k = 0; k < Count; ++k)
                parts[k] += *reinterpret_cast<const Lanes*>(w + i) * *reinterpret_cast<const Lanes*>(v[k] + i);
        for (int k = 0; k < Count; ++k) {
            double sum = 0;
            for (int lane = 0; lane < width; ++lane) sum += parts[k][lane];
            for (int64_t rest = i; rest < rows; ++rest) sum += w[rest] * v[k][rest];
            y[k] = sum;
        }
    }
};

// use(group, k) for the vectors from k to count - 1, in groups as large as possible.
template <int Count = 8, class Use>
void for_each_group(const Basis& basis, size_t k, size_t count, int64_t begin, int64_t end, Use use) {
    for (; k + Count <= count; k += Count) {
        Group<Count> group{{}, end - begin};
        for (int member = 0; member < Count; ++member) group.v[member] = basis[k + member].v + begin;
        use(group, k);
    }
    if constexpr (Count > 1) for_each_group<Count / 2>(basis, k, count, begin, end, use);
}

}  // namespace

vec& Basis::next() {
    if (size_ == vectors_.size()) vectors_.push_back(zero_vec(length_));
    return *vectors_[size_];
}

// v += sign V y, and then the first `projected` entries of V' v, in one pass over the basis.
Coordinates Basis::sweep(const vec& v, const Coordinates& y, double sign, size_t projected) const {
    const size_t pieces = (length_ + rows_per_piece - 1) / rows_per_piece;
    Coordinates parts(pieces * projected), sums(projected);
    for_each_piece(threads_for(uint64_t(length_) * size_), length_, rows_per_piece, [&](int64_t begin, int64_t end) {
        with_widest_vectors([&](auto isa) {
            double *rows = v.v + begin, *part = parts.data() + begin / rows_per_piece * projected;
            for_each_group(*this, 0, y.size(), begin, end,
                           [&](auto group, size_t k) { group.add_to(rows, &y[k], sign); });
            for_each_group(*this, 0, projected, begin, end,
                           [&](auto group, size_t k) { group.project(isa, rows, part + k); });
        });
    });
    for (size_t piece = 0; piece < pieces; ++piece)
        add_multiple(sums.data(), 1, parts.data() + piece * projected, projected);
    return sums;
}

Coordinates Basis::project(const vec& v) const { return sweep(v, {}, 0, size_); }
void Basis::add_to(vec& v, const Coordinates& y) const { sweep(v, y, 1, 0); }

// Classical Gram-Schmidt, which needs one team of threads for all vectors. What it leaves is measured in the same pass,
// and taken out by a second one unless it is harmless.
Coordinates Basis::append() {
    vec& w = next();
    Coordinates h = project(w);
    const Coordinates left = sweep(w, h, -1, size_);
    double length = norm(w);
    if (length_of(left) > 1e-12 * length) {
        sweep(w, left, -1, 0);
        add_multiple(h.data(), 1, left.data(), size_);
        length = norm(w);
    }
    if (usable(1 / length))
        scale(w, 1 / length);
    else if (is_finite(length))
        length = 0;
    h.push_back(length);
    ++size_;
    return h;
}

void Basis::transform(const Basis& combinations) {
    const size_t count = combinations.size();
    for_each_piece(threads_for(uint64_t(length_) * size_), length_, rows_per_piece, [&](int64_t begin, int64_t end) {
        constexpr int64_t strip = 64;
        // Not a Scratch: a StopGuard does not reach the threads of a team, but their exceptions reach it.
        std::vector<double> old(size_ * strip);
        with_widest_vectors([&](auto) {
            for (; begin < end; begin += strip) {
                const int64_t rows = std::min(strip, end - begin);
                for (size_t k = 0; k < size_; ++k) std::copy_n(vectors_[k]->v + begin, rows, &old[k * strip]);
                for (size_t j = 0; j < count; ++j) {
                    double sums[strip] = {};
                    for (size_t k = 0; k < size_; ++k) add_multiple(sums, combinations[j].v[k], &old[k * strip], strip);
                    std::copy_n(sums, rows, vectors_[j]->v + begin);
                }
            }
        });
    });
    size_ = count;
}

void ProjectedProblem::Rotation::apply(Coordinates& v) const {
    const double upper = v[row], lower = v[row + 1];
    v[row] = c * upper + s * lower;
    v[row + 1] = c * lower - s * upper;
}

bool ProjectedProblem::add_column(const Coordinates& h) {
    const size_t diagonal = columns_.size();
    Coordinates column = h;
    for (const Rotation& rotation : rotations_) rotation.apply(column);
    largest_column_ = larger(largest_column_, length_of(h));
    if (!(length_of(std::span(column).subspan(diagonal)) > negligible * largest_column_)) return false;

    g_.resize(std::max(g_.size(), column.size()));
    for (size_t row = column.size() - 1; row-- > diagonal;) {
        if (column[row + 1] == 0) continue;
        const double length = std::hypot(column[row], column[row + 1]);
        rotations_.push_back({row, column[row] / length, column[row + 1] / length});
        rotations_.back().apply(column);
        rotations_.back().apply(g_);
    }
    columns_.push_back(h);
    triangle_.push_back(std::move(column));
    return true;
}

double ProjectedProblem::residual_norm() const { return length_of(std::span(g_).subspan(columns_.size())); }

Coordinates ProjectedProblem::solve() const {
    Coordinates y(g_.begin(), g_.begin() + triangle_.size());
    for (size_t j = y.size(); j-- > 0;) {
        y[j] /= triangle_[j][j];
        add_multiple(y.data(), -y[j], triangle_[j].data(), j);
    }
    return y;
}

void Arnoldi::start(const vec& r) {
    basis.clear();
    copy(basis.next(), r);
    problem = ProjectedProblem(basis.append());
}

Arnoldi::End Arnoldi::extend() {
    const Coordinates h = basis.append();
    const bool regular = problem.add_column(h);
    ++steps;
    run.step(regular ? problem.residual_norm() : run.residual_norm());
    return !regular ? End::singular : h.back() <= negligible * length_of(h) ? End::exhausted : End::full;
}

// A restart gets past a singular space or a false estimate only while it still gains something: otherwise it finds the
// same again.
bool Arnoldi::goes_on(End end, double residual_norm) {
    run.revise(residual_norm);
    const double before = std::exchange(norm_at_restart, residual_norm);
    if (run.solved()) {
        if (!run.resumes()) return false;
        run.start(residual_norm);
        return residual_norm != 0;
    }
    if (end == End::estimate) return residual_norm <= 0.5 * before && steps < run.task.maxiter;
    return is_finite(residual_norm) && (end != End::singular || residual_norm < 0.99 * before);
}

}  // namespace veldris::zeph
