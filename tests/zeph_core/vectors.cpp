// Dense vectors, real and complex.
#include <cfloat>

#include "support/records.hpp"

namespace zeph_test {
namespace {

TEST(Vector, ResultsGoToANewOrGivenDestinationOrToAnOperand) {
    using Call = std::function<vec*(vec*, vec*, vec*)>;
    using Entry = std::function<Complex(Complex, Complex)>;
    const struct {
        const char* name;
        Call call;
        Entry expected;
        bool only_complex = false;
    } cases[] = {
        {"copy", [](vec* d, vec* x, vec*) { return vec_copy(d, x); }, [](auto x, auto) { return x; }},
        {"scaled", [](vec* d, vec* x, vec*) { return vec_copy_scaled(d, x, 3); }, [](auto x, auto) { return 3. * x; }},
        {"add", vec_add, std::plus()},
        {"sub", vec_sub, std::minus()},
        {"mul", vec_mul, std::multiplies()},
        {"scale_vec", vec_copy_scale_vec, std::multiplies()},
        {"squared", vec_copy_scale_vec_squared, [](auto x, auto y) { return x * y * y; }},
        {"axpy", [](vec* d, vec* x, vec* y) { return vec_axpy(d, 3, x, y); },
         [](auto x, auto y) { return 3. * x + y; }},
        {"axpby", [](vec* d, vec* x, vec* y) { return vec_axpby(d, 3, x, -2, y); },
         [](auto x, auto y) { return 3. * x - 2. * y; }},
        {"scaled_cpx", [](vec* d, vec* x, vec*) { return vec_copy_scaled_cpx(d, x, 1, 2); },
         [](auto x, auto) { return (1. + 2i) * x; }, true},
        {"axpy_cpx", [](vec* d, vec* x, vec* y) { return vec_axpy_cpx(d, 3, x, y); },
         [](auto x, auto y) { return 3. * x + y; }, true},
        {"axpby_cpx", [](vec* d, vec* x, vec* y) { return vec_axpby_cpx(d, 1, 2, x, -2, y); },
         [](auto x, auto y) { return (1. + 2i) * x - 2. * y; }, true}};
    Random random(1);
    for (const auto& c : cases)
        for (int complex = c.only_complex; complex <= 1; ++complex)
            for (size_t n : {0, 5}) {
                SCOPED_TRACE(testing::Message() << c.name << ", complex " << complex);
                const Values first = random.vector(n, complex), second = random.vector(n, complex);
                const Values expected =
                    tabulate(1, n, [&](size_t, size_t i) { return c.expected(first[i], second[i]); })[0];
                for (int target : {0, 1, 2}) {
                    const Own<vec> v[] = {vector_of(first, complex), vector_of(second, complex),
                                          vector_of(Values(n, NAN), complex)};
                    EXPECT_THAT(values(Own(c.call(nullptr, v[0], v[1]))), Near(expected));
                    EXPECT_EQ(c.call(v[target], v[0], v[1]), v[target].get());
                    EXPECT_THAT(values(v[target]), Near(expected)) << "into vector " << target;
                }
            }
}

TEST(Vector, ChangesInPlace) {
    const Own real = vector_of({2, 4});
    const std::pair<std::function<void(vec*)>, Values> cases[] = {
        {[&](vec* v) { vec_scale(v, 2); }, {8. + 32i, 2. + 8i}},
        {[&](vec* v) { vec_scale_vec(v, real); }, {8. + 32i, 4. + 16i}},
        {[&](vec* v) { vec_scale_vec_squared(v, real); }, {16. + 64i, 16. + 64i}},
        {[&](vec* v) { vec_scale_vec_recip(v, real), vec_scale_vec_recip(v, nullptr); }, {2. + 8i, 0.25 + 1i}},
        {[&](vec* v) { vec_sqrt(v), vec_recip(v); }, {0.5 + 0.25i, 1. + 0.5i}},
        {[&](vec* v) { vec_apply_func(v, [](double x) { return x - 1; }); }, {3. + 15i, 3i}},
        {[&](vec* v) { vec_copy(v, real); }, {2, 4}},
        {[&](vec* v) {
             vec_copy_from(v, std::array{1., 2., 3., 4.}.data());
         },
         {1. + 2i, 3. + 4i}},
        {[&](vec* v) { vec_set(v, 3); }, {3, 3}},
        {[&](vec* v) { vec_set_cpx(v, 1, 2); }, {1. + 2i, 1. + 2i}},
        {[&](vec* v) { vec_clear(v); }, {0, 0}},
        {[&](vec* v) { vec_resize(v, 1), vec_resize(v, 900), v->v[1799] = 0, vec_resize(v, 2); }, {4. + 16i, 1. + 4i}}};
    for (const auto& [change, expected] : cases) {
        const Own v = vector_of({4. + 16i, 1. + 4i}, true);
        change(v);
        EXPECT_EQ(values(v), expected);
    }
    for (Complex x : values(Own(vec_rand(vec_new_cpx(50)))))
        EXPECT_TRUE(x.real() >= 0 && x.real() < 1 && x.imag() == 0);
}

TEST(Vector, Reductions) {
    const Own real = vector_of({3, -4}), complex = vector_of({3, 4i}, true), empty = vec_new(0);
    for (const vec* v : {real.get(), complex.get()})
        EXPECT_THAT((std::array{vec_1_norm(v), vec_euclid_norm(v), vec_inf_norm(v), vec_min_norm(v)}),
                    ElementsAre(7, 5, 4, 3));
    EXPECT_TRUE(vec_euclid_norm(empty) == 0 && vec_inf_norm(empty) == 0 && vec_min_norm(empty) == DBL_MAX);
    for (double scale : {1e-200, 1e200})
        EXPECT_DOUBLE_EQ(vec_euclid_norm(vector_of({3 * scale, 4 * scale})), 5 * scale);

    EXPECT_EQ(vec_dot(vector_of({1e20, 1, -1e20, 2}), vector_of({1, 1, 1, 1})), 2);  // in index order
    double re, im;
    vec_dot_cpx(complex, vector_of({1i, 1i}, true), &re, &im);
    EXPECT_EQ(Complex(re, im), -4. + 3i);
    EXPECT_EQ(vec_euclid_norm_cpx(complex), 7);

    EXPECT_TRUE(vec_check_positive(vector_of({0, 1})) && !vec_check_positive(real));
    EXPECT_TRUE(vec_check_bound(real, 4) && !vec_check_bound(real, 3.5));
    EXPECT_TRUE(vec_equal(real, real) && !vec_equal(vector_of({0}), vector_of({2e-16})));
    const Own broken = vector_of({1, NAN, 2});
    EXPECT_TRUE(std::isnan(vec_inf_norm(broken)) && !vec_equal(broken, broken) && !vec_check_bound(broken, 9));
}

TEST(Vector, PermutationsScatterAndTheirInversesGather) {
    const Own p = perm_of({2, 0, 1});
    for (bool complex : {false, true}) {
        const Complex a = complex ? 1i : 1;
        const Own v = vector_of({a, 2, 3}, complex);
        EXPECT_EQ(values(Own(vec_copy_permute(nullptr, v, p))), (Values{2, 3, a}));
        EXPECT_EQ(values(Own(vec_copy_permute_inverse(nullptr, v, p))), (Values{3, a, 2}));
        vec_permute(v, p);
        EXPECT_EQ(values(v), (Values{2, 3, a}));
        vec_permute_inverse(v, p);
        EXPECT_EQ(values(v), (Values{a, 2, 3}));
    }
    const Own pairs = vector_of({1, 2, 3, 4, 5, 6});
    EXPECT_EQ(values(Own(vec_copy_block_permute(nullptr, pairs, p, 2))), (Values{3, 4, 5, 6, 1, 2}));
    EXPECT_EQ(values(Own(vec_copy_block_permute_inverse(nullptr, pairs, p, 2))), (Values{5, 6, 1, 2, 3, 4}));
}

TEST(Vector, PrincipalSquareRoot) {
    const std::pair<Complex, Complex> cases[] = {
        {-4, 2i}, {{-4, -0.0}, 2i}, {3. + 4i, 2. + 1i}, {-3. - 4i, 1. - 2i}, {0, 0}};
    for (const auto& [z, expected] : cases) {
        double root[2];
        zeph_cpx_sqrt(root, std::array{z.real(), z.imag()}.data());
        EXPECT_EQ(Complex(root[0], root[1]), expected);
    }
}

}  // namespace
}  // namespace zeph_test
