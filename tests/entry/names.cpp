// The library as a linker sees it.
#include <dlfcn.h>
#include <link.h>

#include <set>

#include "caller.hpp"

namespace {

using namespace harness;
using Names = std::vector<std::string>;

std::string upper_case(std::string name) {
    for (char& letter : name) letter = char(std::toupper(letter));
    return name;
}

Names operator+(Names first, const Names& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

Names four(const std::string& name) { return {name, name + "_", upper_case(name), upper_case(name) + "_"}; }
Names five(const std::string& name) { return four(name) + Names{name + "__"}; }
Names twelve(const std::string& name) { return four(name) + four(name + "_d") + four(name + "_z"); }
Names for_doubles(const std::string& name) { return five(name) + five(name + "_d"); }
Names with_capital_d(const std::string& name) { return {name + "_D", name + "_D_", name + "_D__"}; }

template <class Entry, class Probe>
void try_each(Entry*, const Names& names, Probe probe) {
    for (const std::string& name : names) {
        SCOPED_TRACE(name);
        void* address = dlsym(RTLD_DEFAULT, name.c_str());
        EXPECT_TRUE(address);
        if (address) probe(reinterpret_cast<Entry*>(address));
    }
}

TEST(Names, OfTheSolverReachItAndTakeTheValuesFromTheType) {
    for (int type : {11, 13}) {
        try_each(veldris, twelve("veldris") + Names{"veldris_f_"}, [&](auto entry) {
            Solver solver(grid(type, 3, 3));
            Arguments arguments(solver, 13);
            EXPECT_EQ(arguments.call(entry), 0);
            EXPECT_LT(backward_error(solver.problem, arguments.solution, arguments.right_side), accurate);
        });
        try_each(veldris_residual, twelve("veldris_residual") + Names{"veldris_residual_f_"}, [&](auto entry) {
            const Problem p = grid(type, 3, 3);
            const Vector x = random_vector(p), b = multiply(p, x);
            Vector y(x.size());
            double norm_b, norm_r;
            entry(&type, &p.n, p.a.data(), p.ia.data(), p.ja.data(), b.data(), x.data(), y.data(), &norm_b, &norm_r);
            EXPECT_THAT(y, testing::Pointwise(testing::DoubleNear(1e-14), b));
        });
    }
    try_each(veldrisinit, twelve("veldrisinit") + Names{"veldrisinit_f_"}, [](auto entry) {
        void* handle[64];
        int iparam[64] = {}, type = 11, direct = 0, error = 1;
        entry(handle, &type, &direct, iparam, nullptr, &error);
        EXPECT_EQ(error, 0);
        EXPECT_EQ(iparam[10 - 1], 12);
    });
}

TEST(Names, OfTheServicesOnAnAnalysisReachThem) {
    Solver solver(grid(2, 2, 2));
    ASSERT_EQ(solver.call(11), 0);
    try_each(veldris_perm, four("veldris_perm"), [&](auto entry) {
        std::vector<int> order(4), matching(4);
        entry(solver.handle, nullptr, nullptr, order.data(), matching.data());
        EXPECT_THAT(order, testing::UnorderedElementsAre(0, 1, 2, 3));
    });
    const Names copies{"veldris_copy_symbolic_factor", "veldris_copy_symbolic_factor_", "VELDRIS_COPY_SYMBOLICFACTOR",
                       "VELDRIS_COPY_SYMBOLICFACTOR_", "veldris_copy_symbolic_factor1"};
    try_each(veldris_copy_symbolic_factor, copies, [&](auto entry) {
        void* handles[2][64];
        int iparams[2][64] = {}, count = 2;
        double dparams[2][64] = {};
        std::copy_n(solver.handle, 64, handles[0]);
        entry(handles, iparams[0], dparams[0], &solver.problem.n, &solver.max_fac_store, &count);
        EXPECT_EQ(record_word(handles[1], 0), 4);
        veldris_delete_symbolic_factor_single(handles[1], iparams[1]);
    });
}

// The second double is NaN: a fault of one complex value, but not of one real value.
TEST(Names, OfTheChecksKnowRealFromComplex) {
    const int one = 1, ia[] = {1, 2}, ja[] = {1};
    const double values[] = {5, NAN};
    const auto try_kind = [&](int type, const Names& matrix, const Names& vector, const Names& statistics) {
        const int expected = type == 6 ? 300 : 0;
        int error = -1;
        try_each(veldris_chkmatrix, matrix, [&](auto entry) {
            output_of([&] { entry(&type, &one, values, ia, ja, &error); });
            EXPECT_EQ(std::exchange(error, -1), expected);
        });
        try_each(veldris_chkvec, vector, [&](auto entry) {
            output_of([&] { entry(&one, &one, values, &error); });
            EXPECT_EQ(std::exchange(error, -1), expected);
        });
        try_each(veldris_printstats, statistics, [&](auto entry) {
            const Output output = output_of([&] { entry(&type, &one, values, ia, ja, &one, values, &error); });
            EXPECT_EQ(std::exchange(error, -1), expected);
            EXPECT_EQ(output.out.empty(), expected != 0);
        });
    };
    try_kind(2, for_doubles("veldris_chkmatrix"), for_doubles("veldris_chkvec") + with_capital_d("veldris_chkvec"),
             for_doubles("veldris_printstats") + with_capital_d("veldris_printstats"));
    try_kind(6, five("veldris_chkmatrix_z"), five("veldris_chkvec_z"), five("veldris_printstats_z"));
}

TEST(Names, OfTheExportsWriteNothingWithoutAFactor) {
    Solver solver(grid(-2, 3, 3));
    solver.iparam(SCHUR_SIZE) = 2;
    ASSERT_EQ(solver.call(11), 0);
    const int one = 1;
    Vector values(100, 7);
    std::vector<int> integers(100, 7);
    double* v = values.data();
    int* i = integers.data();
    try_each(veldris_get_schur, twelve("veldris_get_schur") + Names{"veldris_get_schurcomp_"},
             [&](auto entry) { entry(solver.handle, &one, &one, &solver.problem.type, v, i, i); });
    try_each(veldris_add_schur, twelve("veldris_add_schur") + Names{"veldris_add_schurcomp_"}, [&](auto entry) {
        int error = 99;
        entry(&one, &one, &one, &one, v, v, v, &one, solver.handle, &one, &one, &solver.problem.type, &error);
        EXPECT_EQ(error, -1);
    });
    try_each(veldris_get_factor_csc, four("veldris_get_factor_csc"),
             [&](auto entry) { entry(solver.handle, v, i, i, v, i, i, i, i, i, i, 1); });
    try_each(veldris_get_inverse_factor_csc, four("veldris_get_inverse_factor_csc"),
             [&](auto entry) { entry(solver.handle, v, i, i, i, 1); });
    EXPECT_THAT(values, testing::Each(7));
    EXPECT_THAT(integers, testing::Each(7));
}

TEST(Names, WithoutEffectCanBeCalled) {
    const Names relics{"prtcvs_veldris_", "prtivl_veldris_", "prtivs_veldris_", "prtrvs_veldris_",
                       "br8read_",        "r8read_",         "br8write_",       "bi4read_",
                       "i4read_",         "bi4write_",       "i4write_",        "r84rewind_"};
    try_each(veldris_exist_parallel, four("veldris_exist_parallel") + four("veldris_ipopt_newinterface") + relics,
             [](auto entry) { entry(); });
}

struct SymbolTable {
    std::string path;
    std::set<std::string> exported, imported;
};

SymbolTable symbols_of_the_library() {
    Dl_info info;
    dladdr(dlsym(RTLD_DEFAULT, "veldris_f_"), &info);
    const std::string image = file_text(info.dli_fname);
    const auto* header = reinterpret_cast<const ElfW(Ehdr)*>(image.data());
    const auto* sections = reinterpret_cast<const ElfW(Shdr)*>(image.data() + header->e_shoff);
    SymbolTable table{info.dli_fname, {}, {}};
    for (const auto* section = sections; section < sections + header->e_shnum; ++section) {
        if (section->sh_type != SHT_DYNSYM) continue;
        const auto* symbols = reinterpret_cast<const ElfW(Sym)*>(image.data() + section->sh_offset);
        const char* names = image.data() + sections[section->sh_link].sh_offset;
        for (size_t k = section->sh_info; k < section->sh_size / sizeof *symbols; ++k)
            (symbols[k].st_shndx == SHN_UNDEF ? table.imported : table.exported).insert(names + symbols[k].st_name);
    }
    return table;
}

Names loaded_libraries() {
    Names paths;
    const auto note = [](dl_phdr_info* object, size_t, void* list) {
        if (*object->dlpi_name == '/') static_cast<Names*>(list)->push_back(object->dlpi_name);
        return 0;
    };
    dl_iterate_phdr(note, &paths);
    return paths;
}

TEST(Symbols, AreCNamesThatNoOtherLibraryOwns) {
    SymbolTable table = symbols_of_the_library();
    std::erase_if(table.exported, [](const std::string& name) { return name.starts_with("__odr_asan"); });
    ASSERT_TRUE(table.exported.contains("veldris"));
    // What compilers and linkers make up begins with _Z, with two underscores or with a dot.
    EXPECT_THAT(table.exported, testing::Each(testing::MatchesRegex("_?[A-Za-z][A-Za-z0-9_]*")));
    EXPECT_THAT(table.exported, testing::Each(testing::Not(testing::StartsWith("_Z"))));
    for (const std::string& path : loaded_libraries()) {
        if (path == table.path) continue;
        void* library = dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
        for (const std::string& name : table.exported)
            EXPECT_FALSE(dlsym(library, name.c_str())) << name << " replaces that of " << path;
        dlclose(library);
    }
}

// All unnamed critical sections of a process are one lock; the other function changes the caller's own team.
TEST(Symbols, TakeNothingThatTheCallerShares) {
    const SymbolTable table = symbols_of_the_library();
    ASSERT_TRUE(table.imported.contains("omp_get_wtime"));
    EXPECT_FALSE(table.imported.contains("GOMP_critical_start"));
    EXPECT_FALSE(table.imported.contains("openblas_set_num_threads"));
}

}  // namespace
