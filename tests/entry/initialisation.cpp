// The two sets of defaults, the queries, and the entries that a call completes.
#include <omp.h>

#include <filesystem>

#include "caller.hpp"

namespace {

using namespace harness;

constexpr int untouched = 77;

std::vector<int> iparam_with(int elsewhere, std::initializer_list<Settings> sets) {
    std::vector<int> iparam(64, elsewhere);
    for (const Settings& entries : sets)
        for (auto [number, value] : entries) iparam[number - 1] = value;
    return iparam;
}

Settings pivoting(int threshold, int scaling, int matching, int rule) {
    return {{PERTURBATION, threshold}, {SCALING, scaling}, {MATCHING, matching}, {PIVOTING, rule}};
}

TEST(Initialisation, FillsTheDefaultsOfEveryTypeAndSolverKind) {
    const Settings common{{USE_ENTRIES, 1},     {ORDERING, 2},   {THREADS, untouched},
                          {FACTOR_ENTRIES, -1}, {GIGAFLOPS, -1}, {PARALLEL_FACTORIZATION, 1},
                          {PARALLEL_SOLVE, 1}};
    const std::map<int, Settings> by_type{{-4, pivoting(8, 1, 0, 1)},
                                          {6, pivoting(8, 1, 0, 1)},
                                          {-2, pivoting(8, 0, 0, 0)},
                                          {1, pivoting(13, 0, 0, 0)},
                                          {3, pivoting(13, 0, 0, 0)},
                                          {11, pivoting(12, 1, 1, 0)},
                                          {13, pivoting(12, 1, 1, 0)},
                                          {2, {}},
                                          {4, {}},
                                          {5, {}}};
    Vector iterative_dparam{300, 9.999999974752427e-07, 5000, 10, 0.009999999776482582, 0.004999999888241291, 10, 500,
                            25};
    iterative_dparam.resize(64);

    for (const auto& [type, own] : by_type)
        for (int kind : {0, 1, 2, 10, 11}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", solver kind " << kind);
            const bool iterative = kind % 10 == 1 && (type == -2 || type == 6 || type == 11);
            int error = untouched;
            std::vector<void*> handle(64, &error);
            std::vector<int> iparam(64, untouched);
            Vector dparam(64, untouched);
            veldrisinit(handle.data(), &type, &kind, iparam.data(), dparam.data(), &error);
            EXPECT_EQ(error, 0);
            EXPECT_TRUE(is_empty(handle.data()));
            EXPECT_EQ(iparam, iparam_with(0, {common, own, {{ITERATIVE, iterative}}}));
            EXPECT_EQ(dparam, iterative ? iterative_dparam : Vector(64, untouched));
            EXPECT_EQ(std::filesystem::remove("veldris-ml.out"), iterative);
        }
}

TEST(Initialisation, TheDriverHasDefaultsOfItsOwn) {
    const Settings common{{1, 0}, {2, 2}, {18, -1}, {19, -1}, {52, 1}, {56, 3}, {57, 1}, {58, 2}, {60, 1}, {62, 1}};
    Settings kept;
    for (int number : {3, 15, 16, 17, 26, 27, 30, 32, 34, 35, 36, 37, 53, 54, 63, 64}) kept[number] = untouched;
    for (int number = 39; number <= 49; ++number) kept[number] = untouched;

    for (int type : all_types) {
        SCOPED_TRACE(type);
        const Settings own = type == 2 || type == 4   ? Settings{}
                             : type == 1 || type == 3 ? pivoting(13, 0, 0, 0)
                             : type > 10              ? pivoting(13, 1, 1, 0)
                                                      : pivoting(8, 0, 0, 1);
        Solver solver(grid(type, 4, 4));
        std::ranges::fill(solver.integers, untouched);
        solver.iparam(USE_ENTRIES) = 0;
        solver.matrix_number = 2;  // rejected, so that no result joins the defaults
        EXPECT_EQ(solver.call(11), -7);
        EXPECT_THAT(solver.integers, testing::ElementsAreArray(iparam_with(0, {common, own, kept})));

        solver.matrix_number = 1;
        std::ranges::fill(solver.integers, 0);
        EXPECT_TRUE(solves(solver, 13));
        EXPECT_TRUE(solves(solver, 23));
        EXPECT_EQ(solver.iparam(THREADS), omp_get_max_threads());
    }
}

int query(int phase, int* iparam) {
    int error = 0;
    veldris(nullptr, nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, iparam,
            nullptr, nullptr, nullptr, &error, nullptr);
    return error;
}

TEST(Queries, NeedNoOtherArgument) {
    std::vector<int> iparam(64, untouched);
    EXPECT_EQ(query(-3, nullptr), 720000);
    EXPECT_EQ(query(-2, iparam.data()), 18);
    EXPECT_EQ(iparam, iparam_with(untouched, {{{USE_ENTRIES, 23}}}));
}

TEST(Queries, TheMarkInTheFirstEntryHidesSomeOthers) {
    Solver solver(grid(-2, 5, 5));
    solver.iparam(SINGLE_PRECISION) = 1;
    solver.iparam(SCHUR_SIZE) = 3;
    EXPECT_EQ(solver.call(-2), 18);
    EXPECT_TRUE(solves(solver, 13));  // in double precision, and for all unknowns
    solver.iparam(USE_ENTRIES) = 1;
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(solver.iparam(SCHUR_ENTRIES), 6);
}

TEST(Settings, ReachTheControlRecord) {
    struct Case {
        int type;
        Settings given, words, completed = {};
    };
    // clang-format off
    const Case cases[] = {
        { 2, {{THREADS, 4}},                   {{14, 4}, {15, 80}, {18, 1}, {19, 0}, {4, 1}, {2, 24}, {3, 48}}},
        { 2, {{THREADS, 1}},                   {{14, 1}, {19, 1}, {0, 16}, {1, 17}, {11, 2}, {48, 1}, {53, 40}}},
        { 4, {{THREADS, 5}},                   {{15, 64}, {4, 2}}},
        { 1, {{THREADS, 4}},                   {{15, 128}, {18, 0}, {2, 24}}},
        {11, {{THREADS, 5}},                   {{15, 112}, {3, 208}, {66, 1}, {68, 1}, {65, 12}}},
        { 2, {{THREADS, 5}, {BLOCK_SIZE, 3}},          {{15, 63}}},
        { 2, {{BLOCK_SIZE, 100}, {DENSE_COLUMNS, 16}},      {{15, 80}, {101, 0}}},
        { 2, {{PANEL_WIDTH, 1}, {ORDERING, 5}},          {{15, 1}, {13, 2}}},
        { 2, {{PANEL_WIDTH, 7}, {ORDERING, 3}},          {{15, 7}, {13, 3}}},
        { 2, {{MATCHING, 1}, {SINGLE_PRECISION, 1}},         {{66, 0}, {82, 0}}},
        { 2, {{TRANSPOSED, 1}},                  {{67, 0}}},
        { 1, {{TRANSPOSED, 1}},                  {{67, 1}}},
        { 2, {{SCHUR_SIZE, 17}},                 {{99, 0}, {79, 16}}},
        { 2, {{KRYLOV, -35}},                 {{17, -5}}},
        {-2, {{FIXED_ORDER, 1}},                  {{84, 1}, {69, 1}, {70, 1}}},
        {-2, {{FIXED_ORDER, 1}, {PARALLEL_FACTORIZATION, 0}},         {{84, 0}, {69, 0}}},
        {-2, {{OUT_OF_CORE, -1}},                 {{73, 0}, {86, 1}},                    {{NODES, 1}}},
        {11, {{OUT_OF_CORE, 1}, {TWO_LEVEL, 2}, {THREADS, 4}}, {{73, 0}, {85, 0}, {86, 1}}},
        {-2, {{THREADS, 4}, {TWO_LEVEL, 1}, {PARALLEL_ORDERING, 1}, {SINGLE_PRECISION, 1}}, {{85, 2}, {86, 1}, {81, 0}, {82, 0}}, {{TWO_LEVEL, 2}}},
        {-2, {{THREADS, 1}, {TWO_LEVEL, 1}, {NODES, 1}}, {{85, 0}},                             {{TWO_LEVEL, 0}}},
    };
    // clang-format on
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", " << testing::PrintToString(c.given));
        Solver solver(grid(c.type, 4, 4));
        solver.set(c.given);
        ASSERT_TRUE(solves(solver, 13));
        for (auto [word, value] : c.words) EXPECT_EQ(record_word(solver.handle, word), value) << "word " << word;
        for (auto [number, value] : c.completed) EXPECT_EQ(solver.iparam(number), value) << "entry " << number;
        EXPECT_DOUBLE_EQ(record_word<double>(solver.handle, 300 + 2 * 12), solver.iparam(KRYLOV) ? 1e-3 : 1e-12);
    }
}

}  // namespace
