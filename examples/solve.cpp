// Solves one system and says how it went.
#include <charconv>
#include <chrono>
#include <cstdio>
#include <map>
#include <stdexcept>

#include "solver.hpp"

namespace {

using namespace harness;

constexpr char usage[] = R"(usage: veldris_solve [FILE.mtx [TYPE]]
Solves A x = b, where b is A times a random vector. FILE is a Matrix Market coordinate file, perhaps compressed;
without it, A is a 7-point operator on a 50 x 50 x 50 grid. TYPE replaces what the file's header suggests:
)";

// Doubles as the list of valid TYPE arguments: type_from accepts just these keys, and print_usage
// prints them in ascending order.
const std::map<int, const char*> type_names = {
    {-4, "complex Hermitian indefinite"},
    {-2, "real symmetric indefinite"},
    {1, "real structurally symmetric"},
    {2, "real symmetric positive definite"},
    {3, "complex structurally symmetric"},
    {4, "complex Hermitian positive definite"},
    {6, "complex symmetric"},
    {11, "real unsymmetric"},
    {13, "complex unsymmetric"},
};

const std::map<int, const char*> causes = {
    {VELDRIS_ERROR_MEMORY, "there is not enough memory"},
    {VELDRIS_ERROR_ORDERING, "no ordering was found"},
    {VELDRIS_ERROR_NUMERICAL,
     "the matrix is singular, holds a value that is not finite, or is not as definite as its type says"},
    {VELDRIS_ERROR_SILENT_INPUT, "the library refuses the input, as it says above"},
    {VELDRIS_ERROR_OVERFLOW, "the factor is too large for indices of 32 bits"},
};

void print_usage(std::FILE* stream) {
    std::fputs(usage, stream);
    for (const auto& [type, name] : type_names) std::fprintf(stream, "%4d  %s\n", type, name);
}

// Rejects "11x" because parsing stops before the end, and an empty word because type then stays 0,
// which is no key of type_names.
int type_from(std::string_view word) {
    int type = 0;
    const char* end = std::from_chars(word.begin(), word.end(), type).ptr;
    if (end != word.end() || !type_names.contains(type))
        throw std::runtime_error("'" + std::string(word) + "' is no matrix type; --help lists them");
    return type;
}

// Explains a failed call. It takes the phase and the vectors because it may have to repeat that
// call.
std::string cause_of(int error, Solver& solver, int phase, double* b, double* x) {
    // Comes before the lookup, since a row number could equal one of the codes in causes.
    if (solver.problem.entries() == solver.problem.n)  // the error is a row then
        return "the matrix is singular, as row " + std::to_string(std::abs(error)) + " shows";
    // Repeats the refused call with messages on, so that the library prints its reason before the
    // exception text refers to it.
    if (error == VELDRIS_ERROR_SILENT_INPUT) {
        solver.message_level = 1;
        solver.call(phase, b, x);
    }
    return causes.contains(error) ? causes.at(error) : "see veldris/constants.h";
}

// Throws on any nonzero error, so main does not go on to a phase that needs the result of a failed
// one.
void run(Solver& solver, const char* name, int phase, double* b = nullptr, double* x = nullptr) {
    const auto start = std::chrono::steady_clock::now();
    if (const int error = solver.call(phase, b, x))
        throw std::runtime_error(std::string(name) + " failed with error " + std::to_string(error) + ": " +
                                 cause_of(error, solver, phase, b, x));
    std::printf("%-18s %.4f s\n", name,
                std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
}

}  // namespace

int main(int argc, char** argv) try {
    // A first argument with a leading dash is taken as an option. Help that was asked for goes to
    // stdout with exit code 0, a wrong call to stderr with 1.
    if (argc > 3 || (argc > 1 && argv[1][0] == '-')) {
        const bool asked = argv[1] == std::string_view("--help") || argv[1] == std::string_view("-h");
        print_usage(asked ? stdout : stderr);
        return asked ? 0 : 1;
    }
    // A type of 0 leaves the choice to the file's header.
    Solver solver(argc > 1 ? read_matrix_market(argv[1], argc > 2 ? type_from(argv[2]) : 0) : grid(2, 50, 50, 50), 0);
    const Problem& problem = solver.problem;
    std::printf("matrix             %s\n", argc > 1 ? argv[1] : "7-point operator on a 50 x 50 x 50 grid");
    std::printf("size               %d rows, %d stored entries\n", problem.n, problem.entries());
    std::printf("type               %d, %s\n", problem.type, type_names.at(problem.type));

    // Nothing is known about the matrix, so take the careful settings; types that do not need them ignore them.
    solver.iparam(13) = 1;
    // Number 13 is the matching, 11 the scaling and 21 the pivoting.
    solver.iparam(11) = solver.iparam(21) = 1;
    solver.iparam(8) = 10;

    // Being a product with A, b has a solution, up to rounding, even if A is singular.
    Vector b = multiply(problem, random_vector(problem)), x(b.size());
    run(solver, "analysis", 11);
    run(solver, "factorization", 22);
    run(solver, "solve", 33, b.data(), x.data());

    const int entries = solver.iparam(18);
    std::printf("threads            %d\n", std::max(1, solver.iparam(3)));
    // A negative count is in thousands: -3000000 stands for 3000000000, which is too large for 32
    // bits, hence the long long factor.
    std::printf("factor entries     %lld\n", entries < 0 ? -1000LL * entries : entries);
    // Both figures are in kilobytes: a sum of 2048 prints as 2.0.
    std::printf("memory             %.1f MB\n", (solver.iparam(16) + solver.iparam(17)) / 1024.);
    if (problem.type == -2)
        std::printf("inertia            %d positive, %d negative\n", solver.iparam(22), solver.iparam(23));
    std::printf("perturbed pivots   %d\n", solver.iparam(14));
    std::printf("refinement steps   %d\n", solver.iparam(7));
    std::printf("residual           %.1e  (|b - Ax| / |b|)\n", relative_residual(problem, x, b));
    std::printf("backward error     %.1e\n", backward_error(problem, x, b));
} catch (const std::exception& failure) {
    // Puts the lines printed so far ahead of the error message when both streams share one output.
    std::fflush(stdout);
    std::fprintf(stderr, "veldris_solve: %s\n", failure.what());
    return 1;
}
