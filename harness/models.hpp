// The real model problems on which preconditioners are tested and measured. Grid points are numbered along x first.
#pragma once

#include "problem.hpp"

namespace harness {

// L: the five-point Laplacian, or for nz > 1 the seven-point one, as type 2.
Problem laplacian(int nx, int ny, int nz = 1);
// S: L - shift I, as type -2.
Problem shifted_laplacian(int nx, int ny, int nz = 1, double shift = 0.1);
// C: L plus upwind convection with the velocity (8y - 4, 4 - 8x, 0) at the cell centres of the unit square, as type 11.
Problem convection(int nx, int ny, int nz = 1);
// D: two strongly coupled unknowns at each point and zeros on the diagonal, so that only 2x2 pivots will do; type -2.
Problem coupled_pairs(int nx, int ny);
// So many diagonals on each side of the main one, as type 2. In the order of its rows the elimination tree is a path.
Problem band(int n, int diagonals);

// Two that resist cutting, as type 2. A path of n vertices, 2 sqrt(n) of which, the hubs, have 2 sqrt(n) random
// neighbours more.
Problem hubs(int n);
// The graph of [D B'; B C] with D and C diagonal and each entry of B stored with the probability `density`.
Problem coupled_constraints(int unknowns, int constraints, double density);
// The saddle points [D 0 A'; 0 S -I; A -I 0] of an optimizer, as type -2: A has a full row, and slacks of weight S.
// box: n unknowns between two more, and four equations without slacks that each sum every fourth of them.
Problem box_constraints(int n);
// sum: n constraints on n light unknowns, with slacks from 1e-4 to 1e4. One holds all unknowns, the others three each.
Problem sum_constraints(int n);

Problem in_general_storage(const Problem& problem);                     // both triangles, as type 11 or 13
Problem with_shuffled_rows(const Problem& problem, unsigned seed = 1);  // in general storage
Problem renumbered(const Problem& problem, unsigned seed = 1);          // rows and columns alike, at random
// Row and column i become row and column place[i].
Problem renumbered(const Problem& problem, const std::vector<int>& place);

}  // namespace harness
