// Every test program runs in a fresh folder of its own, since the library writes its files into the current one.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

// OpenBLAS hands its work buffers from thread to thread under locks that the thread sanitizer cannot see.
extern "C" const char* __tsan_default_suppressions() { return "race:libopenblas.so\n"; }

int main(int argc, char** argv) {
    namespace fs = std::filesystem;
    std::string program = fs::canonical("/proc/self/exe");  // a death test starts it again
    argv[0] = program.data();

    // Plans for eight threads also on smaller machines. OpenMP has read its environment by now, and so must begin
    // again.
    if (!std::getenv("OMP_NUM_THREADS")) {
        setenv("OMP_NUM_THREADS", "8", 1);
        execv(argv[0], argv);
    }

    // That child, which begins where the program was started, joins its parent's folder.
    constexpr char inherited[] = "VELDRIS_TEST_FOLDER";
    const bool owns_folder = !std::getenv(inherited);
    std::string folder = fs::temp_directory_path() / "veldris-test-XXXXXX";
    if (owns_folder) {
        if (!mkdtemp(folder.data())) throw std::system_error(errno, std::generic_category(), folder);
        setenv(inherited, folder.c_str(), 1);
    }
    fs::current_path(std::getenv(inherited));

    testing::InitGoogleTest(&argc, argv);
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a forked child cannot use its parent's OpenMP threads
    const int status = RUN_ALL_TESTS();
    if (owns_folder) fs::remove_all(folder);
    return status;
}
