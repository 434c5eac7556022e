// The checks and statistics that need no handle.
#include <veldris/services.h>

#include "caller.hpp"

namespace {

using namespace harness;

const std::string prefix = "[VELDRIS]: CHK ";

struct Verdict {
    int code = -1;
    Output output;
};

template <class Check, class... Arguments>
Verdict verdict_of(Check check, Arguments... arguments) {
    Verdict verdict;
    verdict.output = output_of([&] { check(arguments..., &verdict.code); });
    return verdict;
}

void expect_fault(const Verdict& verdict, int code, const std::string& line) {
    EXPECT_EQ(verdict.code, code);
    EXPECT_EQ(verdict.output.err, code ? line + "\n" : "");
    EXPECT_EQ(verdict.output.out, "");
}

TEST(MatrixCheck, ReportsTheGravestFault) {
    struct Case {
        int real_type, complex_type;
        std::vector<int> ia, ja;
        std::map<int, double> values;  // by position from 1; the others are 0
        int code;
        std::string text;
    };
    // clang-format off
    const Case cases[] = {
        { 2,  4, {1, 2},       {1},             {}, 0, ""},
        {11, 13, {1, 2, 2},    {2},             {}, 0, ""},
        { 1,  3, {1, 2, 4},    {1, 1, 2},       {}, 0, ""},
        {11, 13, {1},          {1},             {}, 10,  "Invalid dimension argument: 0 (required: >1)"},
        {11, 13, {1, 2},       {},              {}, 10,  "Invalid NULL pointer argument"},
        {11, 13, {2, 1, 0},    {1},             {}, 100, "CSR pointer array entry not ge 1;first error at row index 3"},
        {11, 13, {1, 3, 2},    {1, 2},          {}, 100, "CSR pointer array not monotonic; first error at row index 3"},
        {11, 13, {1, 3, 5},    {2, 1, 3, 0},    {}, 101, "CSR column index out-of-bounds; first error at position 3 (index: 3)"},
        { 1,  3, {1, 3, 3, 5}, {2, 1, 3, 3},    {}, 200, "Column indices in row 3 not strictly increasing"},
        { 1,  3, {1, 2, 2, 3}, {1, 1},          {}, 201, "Missing diagonal element; first error in row 2"},
        {-2,  6, {1, 2, 4, 5}, {1, 1, 2, 1},    {}, 201, "Missing diagonal element; first error in row 3"},
        {-2, -4, {1, 2, 4, 6}, {1, 1, 2, 1, 3}, {{1, NAN}}, 202, "Matrix is not given in upper triangular form. First offending row: 2"},
        { 2,  4, {1, 3, 4},    {1, 2, 2},       {{1, INFINITY}, {3, NAN}}, 300, "Matrix contains NaN elements; first Nan at index 3 "},
        { 2,  4, {1, 3, 4},    {1, 2, 2},       {{2, -INFINITY}}, 301, "Matrix contains inf elements; first inf at index 2 "},
    };
    // clang-format on
    for (const Case& c : cases)
        for (int width : {1, 2}) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", width " << width);
            const int type = width == 1 ? c.real_type : c.complex_type, n = int(c.ia.size()) - 1;
            Vector a(width * c.ja.size() + 1);
            for (auto [position, value] : c.values) a[width * position - 1] = value;
            const auto check = width == 1 ? veldris_chkmatrix : veldris_chkmatrix_z;
            expect_fault(verdict_of(check, &type, &n, a.data(), c.ia.data(), c.ja.data()), c.code,
                         (width == 1 ? "" : prefix) + c.text);
            EXPECT_TRUE(c.code == 0 || GLOBALerrmsg == c.text);
            EXPECT_EQ(check_structural(type, n, c.ia.data(), c.ja.data()), c.code < 300 ? c.code : 0);
        }
}

TEST(MatrixCheck, NeedsValuesOfItsOwnKind) {
    const int n = 1, real = 11, complex = 13, indices[] = {1, 2};
    const double a[] = {1, 1};
    expect_fault(verdict_of(veldris_chkmatrix, &complex, &n, a, indices, indices), 10,
                 prefix + "Given matrix type is not real: 13");
    expect_fault(verdict_of(veldris_chkmatrix_z, &real, &n, a, indices, indices), 10,
                 prefix + "Given matrix type is not complex: 11");
    expect_fault(verdict_of(veldris_chkmatrix, &real, &n, nullptr, indices, indices), 10,
                 prefix + "Invalid NULL pointer argument");
}

TEST(VectorCheck, NamesColumnAndRow) {
    for (int width : {1, 2}) {
        const auto check = width == 1 ? veldris_chkvec : veldris_chkvec_z;
        const std::string head = width == 1 ? "[VELDRIS]: CHK: " : prefix;
        const int n = 4, columns = 2, none = 0, negative = -1;
        Vector b(width * n * columns);
        expect_fault(verdict_of(check, &n, &columns, b.data()), 0, "");
        b[width * 4 - 1] = INFINITY;
        expect_fault(verdict_of(check, &n, &columns, b.data()), 301,
                     head + "RHS contains inf elements; first inf in RHS 1 at index 4 ");
        b[width * 6 - 1] = NAN;
        expect_fault(verdict_of(check, &n, &columns, b.data()), 300,
                     head + "RHS contains NaN elements; first inf in RHS 2 at index 2 ");
        expect_fault(verdict_of(check, &negative, &columns, b.data()), 10,
                     head + "Invalid dimension: -1 (must be >=1)");
        expect_fault(verdict_of(check, &negative, &none, b.data()), 0, "");
        expect_fault(verdict_of(check, &n, &columns, nullptr), 0, "");
    }
}

TEST(Statistics, ArePrintedAlsoForWhoeverWantsNoCode) {
    const Problem p = grid(2, 2, 2);
    const int none = 0;
    const Output output = output_of(
        [&] { veldris_printstats(&p.type, &p.n, p.a.data(), p.ia.data(), p.ja.data(), &none, nullptr, nullptr); });
    EXPECT_THAT(output.out, testing::HasSubstr("dimension : 4\n"));
}

Verdict statistics_of(const Problem& p, const Vector& b, int columns) {
    return verdict_of(p.width() == 1 ? veldris_printstats : veldris_printstats_z, &p.type, &p.n, p.a.data(),
                      p.ia.data(), p.ja.data(), &columns, b.data());
}

TEST(Statistics, ShowTypeSizesAndRanges) {
    EXPECT_EQ(statistics_of(from_rows(13, {{{-3, 1}, 0}, {{0.25, -0.5}, 2}}), {1, -7, 0, 0, 2, 1, 1, 4}, 2).output.out,
              "[VELDRIS]: Matrix type      : general complex\n"
              "[VELDRIS]: Matrix dimension : 2\n"
              "[VELDRIS]: Matrix non-zeros : 3\n"
              "[VELDRIS]: Abs. coeff. range: min 5.00e-01  max 3.00e+00\n"
              "[VELDRIS]: RHS no. 1:  min 0.00e+00  max 7.00e+00\n"
              "[VELDRIS]: RHS no. 2:  min 2.00e+00  max 4.00e+00\n");
    EXPECT_THAT(statistics_of({11, 1, {1, 1}, {1}, {1}}, {}, 1).output.out, testing::EndsWith("non-zeros : 0\n"));
    expect_fault(statistics_of(from_rows(2, {{5}}), {NAN}, 1), 300,
                 "[VELDRIS]: CHK: RHS contains NaN elements; first inf in RHS 1 at index 1 ");

    const std::map<int, std::string> names{{-4, "complex Hermitian"},
                                           {-2, "real symmetric"},
                                           {1, "real structurally symmetric"},
                                           {2, "real symmetric positive definite"},
                                           {3, "complex structurally symmetric"},
                                           {4, "complex Hermitian positive definite"},
                                           {6, "complex symmetric"},
                                           {11, "general real"}};
    for (const auto& [type, name] : names) {
        const Verdict verdict = statistics_of(from_rows(type, {{-5}}), {}, 1);
        EXPECT_EQ(verdict.code, 0);
        EXPECT_THAT(verdict.output.out, testing::AllOf(testing::HasSubstr(": " + name + "\n"),
                                                       testing::EndsWith("min 5.00e+00  max 5.00e+00\n")));
    }
}

}  // namespace
