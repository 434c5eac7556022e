// Linear systems as a caller holds them, for the tests, the examples and the benchmark: grids of every matrix type,
// Matrix Market files, and the measure by which a solution is judged. Shares no code with the library.
#pragma once

#include <complex>
#include <string>
#include <vector>

namespace harness {

using Complex = std::complex<double>;
using Vector = std::vector<double>;  // complex values as pairs; several columns one after the other

inline constexpr int all_types[] = {2, -2, 4, -4, 6, 1, 3, 11, 13};

// Compressed rows with indices from 1; the symmetric types keep the upper triangle.
struct Problem {
    int type = 0, n = 0;
    std::vector<int> ia, ja;
    Vector a;

    bool triangular() const { return type % 2 == 0; }
    bool hermitian() const { return type == 4 || type == -4; }
    int width() const { return type == 1 || type == 2 || type == -2 || type == 11 ? 1 : 2; }  // doubles of a value
    int entries() const { return ia[n] - 1; }
};

struct Entry {
    int row, column;  // from 0
    Complex value;
};

// Repeated entries are added. The symmetric types drop what lies below the diagonal; all types but 11 and 13 get a
// stored diagonal.
Problem from_entries(int type, int n, std::vector<Entry> entries);
Problem from_rows(int type, const std::vector<std::vector<Complex>>& dense);  // zeros are not stored
std::vector<Entry> entries_of(const Problem& problem);                        // both triangles

// A well-conditioned 5- or 7-point operator of that type. With the indefinite types, every third unknown has a negative
// diagonal entry and gives a negative eigenvalue; the unsymmetric types have convection.
Problem grid(int type, int nx, int ny, int nz = 1);
// [H B'; B 0] as type -2, H a grid times `stiffness`: each constraint holds an unknown of its own.
Problem saddle_point(int nx, int ny, int nz, int constraints, double stiffness = 1);

// A coordinate file, also a compressed one. Without a type (0): indefinite if the file is symmetric or Hermitian, else
// unsymmetric. Throws std::runtime_error, also where the type could not hold the file's matrix.
Problem read_matrix_market(const std::string& path, int type = 0);

Vector random_vector(const Problem& problem, int columns = 1, unsigned seed = 1);  // between -1 and 1
Vector multiply(const Problem& problem, const Vector& x, bool transposed = false);
// max |b - A x| / (|A| max |x| + max |b|) of the worst column, |A| being the largest row sum; infinite for NaN.
double backward_error(const Problem& problem, const Vector& x, const Vector& b, bool transposed = false);
// |b - A x| / |b| over all columns, in the Euclidean norm.
double relative_residual(const Problem& problem, const Vector& x, const Vector& b, bool transposed = false);

}  // namespace harness
