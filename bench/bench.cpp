// Times the phases of one problem and sets them against what the machine can do, measured in the same run.
#include <omp.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "crowded.hpp"
#include "inverse.hpp"
#include "iterative.hpp"
#include "machine.hpp"
#include "models.hpp"
#include "orderings.hpp"
#include "preconditioners.hpp"
#include "routes.hpp"
#include "schemes.hpp"
#include "solver.hpp"

namespace {

using namespace harness;

constexpr char usage[] = R"(usage: veldris_bench PROBLEM [TYPE] [OPTION ...]
  PROBLEM         a Matrix Market file, a grid such as 60x60x60 or 1000x1000, or a model on a grid such as C:80x80:
                  L Laplacian (type 2 or -2), S shifted Laplacian, C convection, D coupled pairs, K saddle point;
                  or a graph that resists cutting: hubs:100000, or coupled:1200x400x30, where so many unknowns and
                  constraints are coupled to 30 %; or band:100000x3, with 3 diagonals on each side of the main one;
                  or an optimizer's saddle point of so many unknowns: box:20000, sum:20000 (with 11=1 13=1 21=1)
  TYPE            the matrix type; without it 2 for a grid, and for a file what its header says
  --threads 1,8   one row for each number (default: all threads)
  --seconds S     repeat each numerical phase for so long and take the best time (default 1)
  --busy 0,1,8    mean times instead, beside so many threads that keep a core busy
  --inverse       time the selected inversion instead, against the factorization
  --iterative N   time the iterative methods instead, in runs of at most N steps
  --preconditioners [NAME,...]
                  time the preconditioners instead: all, or those whose names begin so
  --routes        time, steps and memory of the direct and the iterative route instead
  --orderings     time the iterative library's orderings and matchings instead
  K=V             iparam(K) = V, for example 21=1 13=1. With 50=K or 51=1 52=Q, that scheme is set against the
                  ordinary one: peak memory and times
)";

// Several defaults double as "not asked for": type 0, an empty busy list and 0 iterative steps.
// For preconditioners the two states differ: no value means that the option is absent, while an
// empty list means that every kind is wanted.
struct Request {
    std::string name;
    int type = 0;
    std::vector<int> threads{omp_get_max_threads()};
    std::vector<int> busy;
    double seconds = 1;
    bool inverse = false;
    int iterative_steps = 0;
    bool orderings = false;
    bool routes = false;
    std::optional<std::vector<std::string>> preconditioners;
    Settings settings;
};

// An empty text gives no items at all, which parse() relies on for --preconditioners without
// names. A trailing comma adds nothing, so "1,8," gives two items, but "1,,8" gives three, the
// middle one empty.
std::vector<std::string> split_at_commas(const char* text) {
    std::vector<std::string> items;
    std::istringstream list(text);
    for (std::string item; std::getline(list, item, ',');) items.push_back(item);
    return items;
}

// Throws the usage text for anything but a number of at least that size.
int number_from(const std::string& word, int least) {
    int number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    // The end must be the end of the word, so "8x" is refused as well as "x", and so is a number
    // too large for an int.
    if (error != std::errc() || end != word.data() + word.size() || number < least) throw std::runtime_error(usage);
    return number;
}

std::vector<int> numbers_from(const char* text, int least) {
    std::vector<int> numbers;
    for (const std::string& item : split_at_commas(text)) numbers.push_back(number_from(item, least));
    // An empty argument would otherwise pass as an empty list. main() takes the maximum of the
    // thread list, which needs at least one element.
    if (numbers.empty()) throw std::runtime_error(usage);
    return numbers;
}

Request parse(int argc, char** argv) {
    // The problem comes first and has no default, so a leading option is answered with the usage
    // text.
    if (argc < 2 || argv[1][0] == '-') throw std::runtime_error(usage);
    Request request;
    request.name = argv[1];
    for (int i = 2; i < argc; ++i) {
        const std::string word = argv[i];
        int number, value;
        if (word == "--threads" && i + 1 < argc) {
            request.threads = numbers_from(argv[++i], 1);
        } else if (word == "--busy" && i + 1 < argc) {
            request.busy = numbers_from(argv[++i], 0);
        } else if (word == "--seconds" && i + 1 < argc) {
            request.seconds = std::atof(argv[++i]);
        } else if (word == "--inverse") {
            request.inverse = true;
        } else if (word == "--iterative" && i + 1 < argc) {
            request.iterative_steps = number_from(argv[++i], 1);
        } else if (word == "--orderings") {
            request.orderings = true;
        } else if (word == "--routes") {
            request.routes = true;
        } else if (word == "--preconditioners") {
            // The names are optional: the next word is taken for them unless it begins with a
            // dash. A type or a K=V setting placed right behind this option would thus be read as
            // a name.
            const bool has_names = i + 1 < argc && argv[i + 1][0] != '-';
            request.preconditioners = split_at_commas(has_names ? argv[++i] : "");
        } else if (std::sscanf(argv[i], "%d=%d", &number, &value) == 2 && number >= 1 && number <= 64) {
            // This test has to come before that for the type. In second place "21=1" would also
            // match a plain %d and be taken for type 21.
            request.settings[number] = value;
        } else if (i != 2 || std::sscanf(argv[i], "%d", &request.type) != 1) {
            throw std::runtime_error(usage);
        }
    }
    return request;
}

Problem load(const Request& request) {
    int nx, ny, nz = 1;
    // The patterns are tried from here downwards, and what matches none is opened as a file. Two
    // numbers suffice: 1000x1000 leaves nz at its initial 1, which makes the grid flat.
    if (std::sscanf(request.name.c_str(), "%dx%dx%d", &nx, &ny, &nz) >= 2)
        return grid(request.type ? request.type : 2, nx, ny, nz);
    // Three conversions are the letter and two sizes, so nz may again be left out. A word such as
    // "band:100000x3" fails here at its second character, where a colon is expected, and goes on
    // to the patterns below.
    if (char model; std::sscanf(request.name.c_str(), "%c:%dx%dx%d", &model, &nx, &ny, &nz) >= 3) {
        // Type 2 and type -2 come from different generators; for -2 it is the shifted one, with 0
        // as its last argument.
        if (model == 'L') return request.type == -2 ? shifted_laplacian(nx, ny, nz, 0) : laplacian(nx, ny, nz);
        if (model == 'S') return shifted_laplacian(nx, ny, nz);
        if (model == 'C') return convection(nx, ny, nz);
        if (model == 'D') return coupled_pairs(nx, ny);
        // The last argument is a tenth of the grid points, rounded down: K:20x20x20 passes 800.
        if (model == 'K') return saddle_point(nx, ny, nz, nx * ny * nz / 10);
    }
    if (std::sscanf(request.name.c_str(), "band:%dx%d", &nx, &ny) == 2) return band(nx, ny);
    if (std::sscanf(request.name.c_str(), "hubs:%d", &nx) == 1) return hubs(nx);
    // The third number is a percentage. The point in 100. makes the division a real one: 30
    // becomes 0.3, where integers would give 0.
    if (std::sscanf(request.name.c_str(), "coupled:%dx%dx%d", &nx, &ny, &nz) == 3)
        return coupled_constraints(nx, ny, nz / 100.);
    if (std::sscanf(request.name.c_str(), "box:%d", &nx) == 1) return box_constraints(nx);
    if (std::sscanf(request.name.c_str(), "sum:%d", &nx) == 1) return sum_constraints(nx);
    return read_matrix_market(request.name, request.type);
}

// With 0 seconds the phase runs exactly once, since best_time() makes one run before it looks at
// the clock. The vectors are made outside the timed part, and the first error ends the whole
// program through main().
double time_phase(Solver& solver, int phase, double seconds, int columns = 1) {
    Vector b = random_vector(solver.problem, columns), x(b.size());
    return best_time(seconds, [&] {
        if (const int error = solver.call(phase, b.data(), x.data(), columns))
            throw std::runtime_error("phase " + std::to_string(phase) + ": error " + std::to_string(error));
    });
}

// The count behind iparam(19) before it is cut to an integer: entry 14 of the control record's timing area.
double operations(const Solver& solver) { return 1e9 * static_cast<const double*>(solver.handle[1])[150 + 14]; }

// Prints one row of the main table. The phases have to run in this order on one solver, because
// factorization builds on the analysis and the solves on the factor.
void measure_phases(const Request& request, const Problem& problem, int threads) {
    Solver solver(problem, threads);
    solver.set(request.settings);
    const double analysis = time_phase(solver, 11, 0);
    const double first = time_phase(solver, 22, 0);
    // The first factorization after the analysis has a column of its own and does not count
    // towards the best of the repeated ones. With --seconds 0 nothing is repeated and both columns
    // show the same time.
    const double again = request.seconds > 0 ? time_phase(solver, 22, request.seconds) : first;
    // The setting is replaced for the timed solves and put back before the last one, so the times
    // and the columns on refinement and accuracy belong to different settings.
    const int refinement = std::exchange(solver.iparam(REFINEMENT), -99);
    const double one = time_phase(solver, 33, request.seconds / 4);
    time_phase(solver, 33, 0, 16);  // the first call allocates the work arrays
    const double sixteen = time_phase(solver, 33, request.seconds / 4, 16);
    solver.iparam(REFINEMENT) = refinement;
    // The right-hand side is a product of the matrix with a random vector, so a solution is known
    // to exist. This untimed solve supplies the refinement steps and both errors of the row.
    const auto solution = solver.solve(33, multiply(problem, random_vector(problem)));

    const bool single = solver.iparam(SINGLE_PRECISION) != 0,
               stateless = solver.handle[1] == nullptr;  // a diagonal matrix
    // A negative count is in thousands, for factors beyond the range of an int: -2500000 stands
    // for 2.5e9 entries.
    const double entries =
        solver.iparam(FACTOR_ENTRIES) < 0 ? -1e3 * solver.iparam(FACTOR_ENTRIES) : solver.iparam(FACTOR_ENTRIES);
    // Without a control record there is no count to read, and the rate is printed as 0. Otherwise
    // 4e9 operations in 0.05 s give 8e10, shown as 80 Gflop/s.
    const double rate = stateless ? 0 : operations(solver) / again;
    const double peak = problem.width() == 2 ? gemm_rate<Complex>(threads)
                        : single             ? gemm_rate<float>(threads)
                                             : gemm_rate<double>(threads);
    // With a triangular problem both sweeps of a solve read the same factor, hence the 2. For
    // example, 1e7 real entries in double precision make 1.6e8 bytes; read in 10 ms that is 16
    // GB/s, or 50 % where read_rate() finds 32 GB/s.
    const double bytes_read = entries * problem.width() * (single ? 4 : 8) * (problem.triangular() ? 2 : 1);
    std::printf("%7d %9.4f %8.2f %9.5f %9.5f %8.1f %6.0f %9.3f %6.0f %9.3f %8.1f %9d %8d %5d %9.1e %5d\n", threads,
                analysis, entries * 1e-6, first, again, rate * 1e-9, 100 * rate / peak, one * 1e3,
                100 * bytes_read / one / read_rate(threads), sixteen * 1e3,
                (solver.iparam(KEPT_MEMORY) + solver.iparam(FACTOR_MEMORY)) / 1024., solver.iparam(PERTURBED_PIVOTS),
                solver.iparam(NEGATIVE_EIGENVALUES), solver.iparam(REFINEMENT_STEPS), solution.backward_error,
                solution.error);
    std::fflush(stdout);
}

// One mode runs, the first in this order that was asked for, and the others are passed over
// without a word: --routes --inverse measures the routes. A scheme among the settings also goes
// before --iterative. The K=V settings do not reach the preconditioners, the orderings or the
// iterative methods.
void measure(const Request& request, const Problem& problem) {
    if (request.preconditioners)
        return measure_preconditioners(problem, *request.preconditioners, request.threads, request.seconds);
    if (request.routes) return measure_routes(problem, request.threads, request.settings);
    if (!request.busy.empty())
        return measure_crowded(problem, request.settings, request.threads, request.busy, request.seconds);
    if (request.orderings) return measure_orderings(problem, request.threads, request.seconds);
    if (request.inverse) return measure_inverse(problem, request.threads, request.settings, request.seconds);
    if (asks_for_a_scheme(request.settings)) return compare_schemes(problem, request.settings, request.threads);
    if (request.iterative_steps > 0)
        return measure_iterative(problem, request.threads, request.iterative_steps, request.seconds);
    std::puts(
        "        analysis   entries  factorize (s)                         solve (ms)              memory     pivots"
        "           refined\n"
        "threads       (s)    (1e6)     first     again  Gflop/s % gemm    1 side % read  16 sides     (MB) perturbed"
        " negative steps  backward error");
    for (int threads : request.threads) measure_phases(request, problem, threads);
}

}  // namespace

int main(int argc, char** argv) try {
    const Request request = parse(argc, argv);
    const Problem problem = load(request);
    // The largest team becomes the OpenMP default before any solver exists. measure_crowded()
    // reads it back to create its one solver for the largest team it will try.
    omp_set_num_threads(std::ranges::max(request.threads));
    std::printf("%s: type %d, %d rows, %d stored entries\n", request.name.c_str(), problem.type, problem.n,
                problem.entries());
    measure(request, problem);
} catch (const std::exception& failure) {
    // The usage text arrives here too, as the message of an exception, so a wrong command line and
    // a failed phase both end with status 1.
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
