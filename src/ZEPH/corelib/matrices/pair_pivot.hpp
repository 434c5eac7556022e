// A symmetric pivot of order 2, real or complex. All is computed relative to the entry beside the diagonal, which is
// the large one of such a pivot.
#pragma once

#include <array>
#include <cmath>

namespace veldris::zeph {

template <class V>
struct PairPivot {
    V first, beside, second;

    V relative_determinant() const { return (first / beside) * (second / beside) - 1.0; }  // over beside^2
};

// The one of larger magnitude first. The other comes from the determinant, where nothing cancels needlessly.
inline std::array<double, 2> eigenvalues(const PairPivot<double>& pair) {
    const double mean = (pair.first + pair.second) / 2;
    const double larger = mean + std::copysign(std::hypot((pair.first - pair.second) / 2, pair.beside), mean);
    return {larger, pair.relative_determinant() * pair.beside * (pair.beside / larger)};
}

template <class V>
class InverseOfPair {
public:
    explicit InverseOfPair(const PairPivot<V>& pair)
        : first_(pair.first / pair.beside),
          second_(pair.second / pair.beside),
          scale_(1.0 / (pair.relative_determinant() * pair.beside)) {}

    std::array<V, 2> times(std::array<V, 2> r) const {
        return {scale_ * (second_ * r[0] - r[1]), scale_ * (first_ * r[1] - r[0])};
    }

private:
    V first_, second_, scale_;
};

}  // namespace veldris::zeph
