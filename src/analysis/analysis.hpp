// The analysis: all that follows from the pattern (and, with matching, from the sizes of the values). Read-only once
// built. Everything counts from 0. A *position* is a row or column of the factor, an *index* one of the caller's
// matrix.
//
// What is factorized is  B(i, j) = row_scale[r] A(r, c) column_scale[c],  r = row_at(i), c = perm[j].
//
// A supernode is ONE block of values, row by row, with one stride: its own square first, its other rows below.
//
//        panel 0   panel 1
//      +---------+---------+
//      | L\U     | U       |  strip 0    A tile (panel p, strip s >= p) is the unit of work; in LU it includes its
//      +---------+---------+             mirror image in U. Strip p begins where panel p does; that of the last
//      | L       | L\U     |  strip 1    panel may reach below the square.
//      | L       | L       |
//      +---------+---------+             A panel is a run of pivot blocks. Pivots are chosen inside a pivot block and
//      | L       | L       |  strip 2    interchanges stay there; the two columns of a matched pair share one.
//      +=========+=========+
//      | U'      | U'      |  LU only: U right of the square, transposed, under the same row numbers.
//      +---------+---------+
#pragma once

#include <span>

#include "common/matrix.hpp"
#include "common/memory.hpp"
#include "ordering/ordering.hpp"

namespace veldris {

// By index. Both are empty when nothing is scaled, and equal for symmetric storage.
struct Scaling {
    Array<double> row, column;

    bool empty() const { return column.empty(); }
    bool operator==(const Scaling&) const = default;
};

struct Supernode {
    int first, columns;  // its positions
    int rows;            // length of its row list, which begins with its own columns and increases
    int stride;          // of its block; at least `columns`
    int parent;          // the supernode of its first row below the square; the number of supernodes for a root
    int panels, strips;
    int border;     // where its strips + 1 borders begin in Analysis::borders
    int tile;       // number of its first tile
    int64_t list;   // where its row list begins in Analysis::row_lists
    int64_t block;  // where its values begin in a factor

    int end() const { return first + columns; }
    int tile_at(int panel, int strip) const { return tile + panel * strips + strip; }
};

// Rows [begin, end) of the source's list are columns of the target.
struct Update {
    int source, begin, end;
};

// Where an entry of the caller's matrix goes.
struct Load {
    int64_t place;  // in the factor's values
    int entry;      // in the caller's values
    bool mirrored;  // symmetric storage: the place is that of A(c, r), not of the stored A(r, c)
};

enum class Scheme {
    ordinary,
    two_level,    // the stretches are the parts, a power of two of them, and then the global separator
    out_of_core,  // they are the domains, the separators between these, and then the rest
};

// Consecutive supernodes, each of their subtrees a run that ends in its root. Only a domain may be empty.
struct Stretch {
    int begin, end;
    int number;            // of the domain, from 1; for separators, of the one before them; for the last, one more
    bool between_domains;  // it holds such separators
    Array<int> sources{};  // out of core: the earlier stretches that update it, increasing
};

struct Analysis {
    MatrixType type{};
    int n = 0;
    int entries = 0;  // of the caller's matrix

    Array<int> perm, invp;          // perm[j] is the index of the column at position j
    Array<int> matched_row;         // unsymmetric types with matching, else empty: the row that faces each column index
    Array<int> symmetric_matching;  // the same for symmetric types, without the Schur block; it moves no row
    Scaling scaling;                // of the matching
    int schur = 0;                  // so many last positions are updated but not factorized
    int marked = -1;                // so many last positions are marked by the caller; -1 without marks
    int marked_rows = -1;  // so many last positions, whole supernodes, hold the marked ROWS: matching may add some

    Array<Supernode> supernodes;  // every one after its descendants
    Array<int> supernode_of;      // by position
    Array<int> postorder;         // the supernodes once more, each subtree as a run that ends in its root
    Array<int> row_lists;
    Array<int> borders;          // of the strips, as rows of the block
    Array<int> pivot_block_end;  // by position: the position after its pivot block

    Array<int64_t> update_start;  // by target supernode
    UnsetArray<Update> updates;   // of one target: in increasing order of the sources; none from the Schur block
    Array<int> load_start;        // by tile
    UnsetArray<Load> loads;

    Scheme scheme = Scheme::ordinary;
    Array<Stretch> stretches;  // all supernodes, in their order; none in the ordinary scheme

    int tiles = 0;
    int64_t values = 0;           // length of a factor
    int64_t l_entries = 0;        // zeros of merged supernodes and the whole square of each pivot block included
    int64_t u_entries = 0;        // right of the pivot blocks
    int64_t counted_entries = 0;  // of L by its column counts: without any stored zero
    int64_t schur_entries = 0;
    double operations = 0;  // real ones, of one factorization
    int longest_list = 0, widest_supernode = 0, widest_pivot_block = 0, domains = 1;

    int row_at(int position) const { return matched_row.empty() ? perm[position] : matched_row[perm[position]]; }
    bool in_schur_block(const Supernode& s) const { return s.first >= n - schur; }
    std::span<const int> rows_of(const Supernode& s) const { return {row_lists.data() + s.list, size_t(s.rows)}; }
    int border(const Supernode& s, int strip) const { return borders[s.border + strip]; }
    std::span<const Update> updates_of(int target) const {
        return {updates.data() + update_start[target], updates.data() + update_start[target + 1]};
    }
    std::span<const Load> loads_of(int tile) const {
        return {loads.data() + load_start[tile], loads.data() + load_start[tile + 1]};
    }
};

// The most columns of a pivot block.
struct PivotWidths {
    int divided = 64;    // in a supernode that has several
    int undivided = 64;  // if it is the whole supernode
};

struct AnalysisOptions {
    OrderingOptions ordering;
    OrderingConstraints constraints;
    PivotWidths pivot_widths;
    bool out_of_core = false;  // not with marks, a Schur block or two levels
    int matching = 0;          // iparam(13)
    bool scaling = false;      // keep the factors of the matching
    int block_size = 0;        // hint: so many consecutive rows have the same pattern
    int dense_columns = 0;     // hint: so many last rows are dense
};

struct AnalysisTimes {
    double matching = 0, graph = 0, ordering = 0, symbolic = 0, lists = 0;
};

// The pattern has passed the input check; the values are read only for matching. Throws Failure or OutOfMemory.
Analysis analyse(const Matrix& matrix, const AnalysisOptions& options, AnalysisTimes& times);

// The scaling that a matching of new values gives, starting from that of the analysis; none if that has none.
Scaling rescale(const Matrix& matrix, const Analysis& analysis, int threads = 1);

}  // namespace veldris
