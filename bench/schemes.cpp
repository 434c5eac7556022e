// Each run has a process of its own, so that no memory of an earlier one is resident.
#include "schemes.hpp"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <stdexcept>

#include "machine.hpp"
#include "solver.hpp"

namespace {

using namespace harness;
namespace fs = std::filesystem;

constexpr int many_sides = 32;

// Holds plain numbers only, because run_apart passes it between two processes through shared
// memory; a string or vector here would point into the child's own heap.
struct Figures {
    double peak, kept;  // megabytes above the caller's arrays: during phases 11 to 33, and after them
    double reported;    // iparam(16) + iparam(17)
    double factorization, one_side, many_sides;
    double files, backward_error;
    int domains, negative, error;
};

// A setting such as 51=0 does not count as asking for one.
bool names_a_scheme(std::pair<int, int> setting) {
    return (setting.first == 50 || setting.first == 51) && setting.second > 0;
}

Figures run(const Problem& problem, const Settings& settings, int threads) {
    Solver solver(problem, threads);
    solver.set(settings);
    Vector b = random_vector(problem), x(b.size());
    const double callers = reset_peak();

    Figures figures{};
    const auto time = [&](int phase, int columns) {
        return best_time(0, [&] {
            // The first error stays: later phases are skipped, so their times mean nothing once
            // the error is not 0.
            figures.error = figures.error ? figures.error : solver.call(phase, b.data(), x.data(), columns);
        });
    };
    time(11, 1);
    figures.factorization = time(22, 1);
    figures.one_side = time(33, 1);
    // Both readings must come before b and x grow to 32 columns, or the larger arrays would count
    // as the solver's memory.
    figures.peak = process_megabytes("VmHWM:") - callers;
    figures.kept = process_megabytes("VmRSS:") - callers;
    figures.reported = (solver.iparam(KEPT_MEMORY) + solver.iparam(FACTOR_MEMORY)) / 1024.;
    b = x = random_vector(problem, many_sides);
    figures.many_sides = time(33, many_sides);
    figures.backward_error = backward_error(problem, x, b);
    figures.domains = solver.handle[1] ? static_cast<const int*>(solver.handle[1])[59] : 0;
    figures.negative = solver.iparam(NEGATIVE_EIGENVALUES);
    // Taken while the solver still exists. run_apart has made a new folder the working directory,
    // so the files in it belong to this run.
    for (const auto& file : fs::directory_iterator(".")) figures.files += file.file_size() / 1048576.;
    return figures;
}

// Runs the measurement in a child process, which leaves its result in a shared anonymous mapping,
// and waits for it.
Figures run_apart(const Problem& problem, const Settings& settings, int threads) {
    std::string folder = "veldris-bench-XXXXXX";
    void* shared = mmap(nullptr, sizeof(Figures), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED || !mkdtemp(folder.data()))
        throw std::system_error(errno, std::generic_category(), folder);
    // Text left in the buffer would be copied into the child, which could print it again.
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        // Only the child moves, so the relative name still leads the parent to the folder when it
        // removes it.
        fs::current_path(folder);
        *static_cast<Figures*>(shared) = run(problem, settings, threads);
        _exit(0);
    }
    // Stays -1 if fork fails, so that case ends in the same exception as a child that crashed.
    int status = -1;
    if (child > 0) waitpid(child, &status, 0);
    fs::remove_all(folder);
    const Figures figures = *static_cast<Figures*>(shared);
    munmap(shared, sizeof(Figures));
    if (status != 0) throw std::runtime_error("the run did not come to its end");
    return figures;
}

void print_row(int threads, const char* scheme, const Figures& f, const Figures& ordinary) {
    std::printf("%7d %-8s %7d %7.0f %5.2f %6.0f %8.0f %7.0f %8.3f %5.2f %8.3f %8.3f %8d %9.1e %5d\n", threads, scheme,
                f.domains, f.peak, f.peak / ordinary.peak, f.kept, f.reported, f.files, f.factorization,
                f.factorization / ordinary.factorization, f.one_side, f.many_sides, f.negative, f.backward_error,
                f.error);
}

}  // namespace

bool asks_for_a_scheme(const Settings& settings) { return std::ranges::any_of(settings, names_a_scheme); }

void compare_schemes(const Problem& problem, const Settings& settings, const std::vector<int>& threads) {
    Settings plain = settings;
    // Both runs keep the other settings: with 8=2 and 51=4, the ordinary one still gets 8=2.
    std::erase_if(plain, names_a_scheme);
    std::puts(
        "                         resident (MB)                   files  factorize (s)   solve (s)\n"
        "threads scheme   domains    peak share  after reported    (MB)    first ratio   1 side 32 sides negative"
        "  backward error");
    for (int count : threads) {
        const Figures ordinary = run_apart(problem, plain, count);
        print_row(count, "ordinary", ordinary, ordinary);
        print_row(count, "as asked", run_apart(problem, settings, count), ordinary);
    }
}
