#include "ZEPH/corelib/basics/vec.hpp"

#include <cfloat>
#include <cstdio>

#include "ZEPH/corelib/basics/loops.hpp"
#include "common/export.hpp"

template <>
void veldris::destroy(vec* v) noexcept {
    std::free(v->v);
    std::free(v);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/vec"};

bool has_kind(const vec& v) { return v.is_complex <= 1; }

// Operands of another kind or of less length would be read or written beyond their end.
void require_room(const vec& dst, const vec& src) {
    here.require(src.is_complex == dst.is_complex, "src->is_complex == dst->is_complex");
    here.require(src.n <= dst.n, "src->n <= dst->n");
}

Owned<vec> record_for(Index n, bool complex, double* values = nullptr) {
    Owned<vec> v = new_record<vec>();
    *v = {n, values, n, complex};
    return v;
}

template <class Term>
auto sum_in_order(size_t count, Term term) {
    decltype(term(0)) sum = 0;
    for (size_t i = 0; i < count; ++i) sum += term(i);
    return sum;
}

// The Euclidean norm, given the sum of squares; done again with scaling if that has left the range of a double.
double norm_from(double squares, const vec& v) {
    if (squares > 1e-290 && squares <= DBL_MAX) return std::sqrt(squares);
    const double largest = inf_norm(v);
    if (largest == 0 || !std::isfinite(largest)) return largest;
    const auto x = doubles(v);
    return largest * std::sqrt(sum_in_order(x.size(), [&](size_t i) { return squared_modulus(x[i] / largest); }));
}

template <class V>
void scale_into(V* to, V alpha, std::span<V> x) {
    for_each_index(x.size(), [=](size_t i) { to[i] = alpha * x[i]; });
}

template <class V>
void combine(V* to, V alpha, std::span<V> x, V beta, const V* y) {
    for_each_index(x.size(), [=](size_t i) { to[i] = alpha * x[i] + beta * y[i]; });
}

void require_operands(const vec& dst, const vec& x, const vec& y) {
    here.require(y.n == x.n, "y->n == x->n");
    here.require(y.n == dst.n, "y->n == dst->n");
    here.require(x.is_complex == y.is_complex, "x->is_complex == y->is_complex");
    require_room(dst, x);
}

enum class Direction { scatter, gather };

// Moves blocks of `block` entries.
void permute_blocks(vec& to, const vec& from, const perm& p, size_t block, Direction direction) {
    here.require(from.n == to.n, "src->n == dst->n");
    require_room(to, from);
    const Owned<vec> saved = to.v == from.v ? copy(from) : nullptr;
    const double* source = saved ? saved->v : from.v;
    const size_t width = from.is_complex ? 2 * block : block;
    for (size_t i = 0; i < p.n; ++i) {
        size_t read = i, written = p.p[i];
        if (direction == Direction::gather) std::swap(read, written);
        if (width == 1)
            to.v[written] = source[read];
        else
            std::copy_n(source + read * width, width, to.v + written * width);
    }
}

template <class Values>
void print_framed(const vec& v, Values print_values) {
    if (!logs(1)) return;
    log_statistics("Inf_Norm of Vector %e", inf_norm(v));
    log_statistics("(");
    print_values(doubles(v));
    log_statistics(")");
    log_statistics(" ");
}

}  // namespace

Owned<vec> new_vec(Index n, bool complex) {
    Owned<vec> v = record_for(n, complex);
    v->v = new_array<double>(doubles(*v).size());
    return v;
}

Owned<vec> zero_vec(Index n, bool complex) {
    Owned<vec> v = record_for(n, complex);
    v->v = new_zeros<double>(doubles(*v).size());
    return v;
}

Owned<vec> copy(const vec& v) {
    Owned<vec> result = new_vec(v.n, v.is_complex);
    copy(*result, v);
    return result;
}

void resize(vec& v, Index n) {
    if (n > v.n_alloc) {
        resize_array(v.v, size_t(n) * (v.is_complex ? 2 : 1));
        v.n_alloc = n;
    }
    v.n = n;
}

void copy(vec& to, const vec& from) {
    if (to.is_complex && !from.is_complex) {
        here.require(from.n <= to.n, "src->n <= dst->n");
        std::ranges::copy(doubles(from), entries<Complex>(to).begin());
        return;
    }
    require_room(to, from);
    if (to.v == from.v) return;
    const auto x = doubles(from);
    for_each_index(x.size(), [x, y = to.v](size_t i) { y[i] = x[i]; });
}

void clear(vec& v) {
    for_each_index(doubles(v).size(), [x = v.v](size_t i) { x[i] = 0; });
}

void fill(vec& v, double value) {
    visit_entries(v, [&](auto x) { std::ranges::fill(x, value); });
}

void scale(vec& v, double alpha) { copy_scaled(v, alpha, v); }

void prepare_sum(vec& y, double beta) {
    if (beta == 0)
        clear(y);
    else if (beta != 1)
        scale(y, beta);
}

void copy_scaled(vec& to, double alpha, const vec& x) {
    require_room(to, x);
    scale_into(to.v, alpha, doubles(x));
}

void copy_scaled(vec& to, Complex alpha, const vec& x) {
    here.require(x.is_complex == 1, "src->is_complex == 1");
    require_room(to, x);
    scale_into(entries<Complex>(to).data(), alpha, entries<Complex>(x));
}

void axpby(vec& to, double alpha, const vec& x, double beta, const vec& y) {
    require_operands(to, x, y);
    combine(to.v, alpha, doubles(x), beta, y.v);
}

void axpby(vec& to, Complex alpha, const vec& x, Complex beta, const vec& y) {
    here.require(x.is_complex || y.is_complex, "x->is_complex == 1 || y->is_complex == 1");
    require_operands(to, x, y);
    combine(entries<Complex>(to).data(), alpha, entries<Complex>(x), beta, entries<Complex>(y).data());
}

void multiply_entries(vec& to, const vec& v, const vec& factors) {
    here.require(v.is_complex || !factors.is_complex, "!(v->is_complex == 0 && scale->is_complex == 1)");
    here.require(v.n <= factors.n, "v->n <= scale->n");
    require_room(to, v);
    const auto multiply = [&]<class V, class F>(std::span<V> x, std::span<F> f) {
        for_each_index(x.size(), [=, y = entries<V>(to)](size_t i) { y[i] = x[i] * f[i]; });
    };
    if (factors.is_complex)
        multiply(entries<Complex>(v), entries<Complex>(factors));
    else
        visit_entries(v, [&](auto x) { multiply(x, entries<double>(factors)); });
}

void divide_entries(vec& v, const vec& real_divisors) {
    here.require(!real_divisors.is_complex, "scale->is_complex == 0");
    here.require(v.n <= real_divisors.n, "v->n <= scale->n");
    visit_entries(v, [&](auto x) { for_each_index(x.size(), [x, d = real_divisors.v](size_t i) { x[i] /= d[i]; }); });
}

void concatenate(vec& to, const vec& first, const vec& second) {
    here.require(to.n == uint64_t(first.n) + second.n, "dst->n == v1->n + v2->n");
    vec head = part(to, 0, first.n), tail = part(to, first.n, second.n);
    copy(head, first);
    copy(tail, second);
}

double dot(const vec& x, const vec& y) {
    here.require(x.n == y.n, "v1->n == v2->n");
    here.require(!x.is_complex, "v1->is_complex == 0");
    return sum_over(x.n, [a = x.v, b = y.v](size_t i) { return a[i] * b[i]; });
}

Complex complex_dot(const vec& x, const vec& y) {
    here.require(x.n == y.n, "v1->n == v2->n");
    here.require(x.is_complex && y.is_complex, "v1->is_complex == 1 && v2->is_complex == 1");
    return sum_over(x.n, [a = entries<Complex>(x), b = entries<Complex>(y)](size_t i) { return a[i] * b[i]; });
}

double norm(const vec& v) {
    return norm_from(sum_over(doubles(v).size(), [x = v.v](size_t i) { return x[i] * x[i]; }), v);
}

double inf_norm(const vec& v) {
    double largest = 0;
    visit_entries(v, [&](auto x) {
        for (auto entry : x) largest = larger(largest, modulus(entry));
    });
    return largest;
}

double min_norm(const vec& v) {
    double smallest = DBL_MAX;
    visit_entries(v, [&](auto x) {
        for (auto entry : x)
            if (const double size = modulus(entry); size < smallest || std::isnan(size)) smallest = size;
    });
    return smallest;
}

void scatter(vec& to, const vec& from, const perm& p) {
    here.require(from.n == p.n, "src->n == perm->n");
    permute_blocks(to, from, p, 1, Direction::scatter);
}

void gather(vec& to, const vec& from, const perm& p) {
    here.require(from.n == p.n, "src->n == perm->n");
    permute_blocks(to, from, p, 1, Direction::gather);
}

void print(const vec& v) {
    print_framed(v, [](std::span<double> x) {
        constexpr size_t shown = 13;  // at each end
        for (size_t i = 0; i < x.size(); ++i) {
            if (i == shown && x.size() > 2 * shown) {
                log_statistics(" ... ");
                i = x.size() - shown;
            }
            log_statistics("%15.8f ", x[i]);
        }
    });
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

namespace {

// What many exported functions share.

vec& given(vec* v, const char* function = __builtin_FUNCTION()) {
    here.require(v, "vec != NULL", function);
    return *v;
}

void require_kind(const vec& v, const char* function = __builtin_FUNCTION()) {
    here.require(has_kind(v), "v->is_complex == 0 || v->is_complex == 1", function);
}

vec* like_source(vec* dst, const vec* src, const char* function = __builtin_FUNCTION()) {
    here.require(src, "src != NULL", function);
    return given_or_new(dst, src->n, src->is_complex);
}

vec* like_operands(vec* dst, const vec* x, const vec* y, const char* function = __builtin_FUNCTION()) {
    here.require(x, "x != NULL", function);
    here.require(y, "y != NULL", function);
    dst = given_or_new(dst, x->n, x->is_complex);
    here.require(has_kind(*x), "x->is_complex == 0 || x->is_complex == 1", function);
    here.require(has_kind(*y), "y->is_complex == 0 || y->is_complex == 1", function);
    here.require(has_kind(*dst), "dst->is_complex == 0 || dst->is_complex == 1", function);
    return dst;
}

vec* like_pair(vec* dst, const vec& v1, const vec& v2, const char* function = __builtin_FUNCTION()) {
    here.require(v1.n == v2.n, "v1->n == v2->n", function);
    dst = given_or_new(dst, v1.n, v1.is_complex);
    here.require(dst->n == v2.n, "dst->n == v2->n", function);
    return dst;
}

vec* add_signed(vec* dst, const vec& v1, double sign, const vec& v2) {
    dst = like_pair(dst, v1, v2);
    here.require(v1.is_complex == v2.is_complex, "v1->is_complex == v2->is_complex");
    here.require(has_kind(v1), "v1->is_complex == 0 || v1->is_complex == 1");
    axpby(*dst, 1.0, v1, sign, v2);
    return dst;
}

// dst = v scale^power
vec* scale_by_power(vec* dst, const vec& v, const vec& factors, int power) {
    dst = given_or_new(dst, v.n, v.is_complex);
    const Owned<vec> saved = power == 2 && dst->v == factors.v ? copy(factors) : nullptr;
    multiply_entries(*dst, v, factors);
    vec written = part(*dst, 0, v.n);
    if (power == 2) multiply_entries(written, written, saved ? *saved : factors);
    return dst;
}

vec* copy_blocks(vec* dst, const vec* src, const perm& p, Index block, Direction direction) {
    dst = like_source(dst, src);
    here.require(src->n == uint64_t(p.n) * block, "src->n == perm->n * bs");
    here.require(!src->is_complex, "src->is_complex == 0");
    permute_blocks(*dst, *src, p, block, direction);
    return dst;
}

bool equal_up_to(const vec& v1, const vec& v2, double tolerance) {
    here.require(v1.n == v2.n, "v1->n == v2->n");
    return std::ranges::equal(doubles(v1), doubles(v2), [&](double a, double b) { return agree(a, b, tolerance); });
}

template <class F>
void apply_to_doubles(vec& v, F f) {
    for (double& x : doubles(v)) x = f(x);
}

Complex complex_dot_in_order(const vec& v1, const vec& v2) {
    here.require(v1.n == v2.n, "v1->n == v2->n");
    here.require(v1.is_complex && v2.is_complex, "v1->is_complex == 1 && v2->is_complex == 1");
    return sum_in_order(v1.n, [&](size_t i) { return entries<Complex>(v1)[i] * entries<Complex>(v2)[i]; });
}

}  // namespace

vec* vec_new(uint32_t n) { return new_vec(n).release(); }
vec* vec_new_cpx(uint32_t n) { return new_vec(n, true).release(); }
vec* vec_new_zero(uint32_t n, int complex) { return zero_vec(n, complex).release(); }
vec* vec_new_zero_cpx(uint32_t n) { return zero_vec(n, true).release(); }
vec* vec_new_from(uint32_t n, double* values) { return record_for(n, false, values).release(); }
vec* vec_new_from_cpx(uint32_t n, double* values) { return record_for(n, true, values).release(); }
void vec_init(vec* v, uint32_t n) { *v = borrow(nullptr, n); }

void vec_release(vec* v) {
    if (v) require_kind(*v);
    discard(v);
}
VELDRIS_ALIAS(vec_free, vec_release)

void vec_resize(vec* v, uint32_t n) {
    require_kind(*v);
    resize(*v, n);
}

vec* vec_copy(vec* dst, const vec* src) {
    dst = like_source(dst, src);
    here.require(has_kind(*src), "src->is_complex == 0 || src->is_complex == 1");
    if (dst->is_complex || !src->is_complex) copy(*dst, *src);
    return dst;
}

void vec_copy_from(vec* v, const double* values) {
    here.require(v, "dst != NULL");
    here.require(has_kind(*v), "dst->is_complex == 0 || dst->is_complex == 1");
    std::copy_n(values, doubles(*v).size(), v->v);
}

vec* vec_copy_scaled(vec* dst, const vec* src, double alpha) {
    dst = like_source(dst, src);
    copy_scaled(*dst, alpha, *src);
    return dst;
}

vec* vec_copy_scaled_cpx(vec* dst, const vec* src, double alpha_re, double alpha_im) {
    dst = like_source(dst, src);
    copy_scaled(*dst, Complex(alpha_re, alpha_im), *src);
    return dst;
}

vec* vec_set(vec* v, double value) {
    fill(given(v), value);
    return v;
}

vec* vec_set_cpx(vec* v, double re, double im) {
    here.require(given(v).is_complex == 1, "vec->is_complex == 1");
    std::ranges::fill(entries<Complex>(*v), Complex(re, im));
    return v;
}

void vec_clear(vec* v) { clear(given(v)); }

vec* vec_rand(vec* v) {
    // In single precision the largest draws round up to 1.
    const auto draw = [] { return std::min(float(std::rand()) * 0x1p-31f, 1 - 0x1p-24f); };
    visit_entries(given(v), [&](auto x) { std::ranges::generate(x, draw); });
    return v;
}

vec* vec_concat(vec* dst, const vec* v1, const vec* v2) {
    dst = given_or_new(dst, checked_count(uint64_t(v1->n) + v2->n), v1->is_complex || v2->is_complex);
    concatenate(*dst, *v1, *v2);
    return dst;
}

vec* vec_scale(vec* v, double alpha) {
    scale(given(v), alpha);
    return v;
}

void vec_scale_vec(vec* v, const vec* scale) { scale_by_power(v, *v, *scale, 1); }
void vec_scale_vec_squared(vec* v, const vec* scale) { scale_by_power(v, *v, *scale, 2); }
vec* vec_copy_scale_vec(vec* dst, const vec* v, const vec* scale) { return scale_by_power(dst, *v, *scale, 1); }
vec* vec_copy_scale_vec_squared(vec* dst, const vec* v, const vec* scale) { return scale_by_power(dst, *v, *scale, 2); }

void vec_scale_vec_recip(vec* v, const vec* scale) {
    if (scale) divide_entries(*v, *scale);
}

void vec_recip(vec* v) {
    apply_to_doubles(*v, [](double x) { return 1 / x; });
}

void vec_sqrt(vec* v) {
    apply_to_doubles(*v, [](double x) { return std::sqrt(x); });
}

void vec_apply_func(vec* v, double (*function)(double)) { apply_to_doubles(*v, function); }

double vec_dot(const vec* v1, const vec* v2) {
    here.require(v1->n == v2->n, "v1->n == v2->n");
    here.require(!v1->is_complex, "v1->is_complex == 0");
    return sum_in_order(v1->n, [&](size_t i) { return v1->v[i] * v2->v[i]; });
}

void vec_dot_cpx(const vec* v1, const vec* v2, double* re, double* im) {
    const Complex sum = complex_dot_in_order(*v1, *v2);
    *re = sum.real();
    *im = sum.imag();
}

double vec_1_norm(const vec* v) {
    return visit_entries(*v, [](auto x) { return sum_in_order(x.size(), [&](size_t i) { return modulus(x[i]); }); });
}

double vec_euclid_norm(const vec* v) {
    const auto squares = [](auto x) { return sum_in_order(x.size(), [&](size_t i) { return squared_modulus(x[i]); }); };
    return norm_from(visit_entries(*v, squares), *v);
}

double vec_euclid_norm_cpx(const vec* v) { return modulus(complex_dot_in_order(*v, *v)); }
double vec_inf_norm(const vec* v) { return inf_norm(*v); }
double vec_min_norm(const vec* v) { return min_norm(*v); }
int vec_equal_up_to(const vec* v1, const vec* v2, double tolerance) { return equal_up_to(*v1, *v2, tolerance); }
int vec_equal(const vec* v1, const vec* v2) { return equal_up_to(*v1, *v2, 1e-16); }

int vec_check_positive(const vec* v) {
    return std::ranges::all_of(doubles(*v), [](double x) { return x >= 0; });
}

int vec_check_bound(const vec* v, double bound) {
    return std::ranges::all_of(doubles(*v), [&](double x) { return std::abs(x) <= bound; });
}

vec* vec_add(vec* dst, const vec* v1, const vec* v2) { return add_signed(dst, *v1, 1, *v2); }
vec* vec_sub(vec* dst, const vec* v1, const vec* v2) { return add_signed(dst, *v1, -1, *v2); }
vec* vec_mul(vec* dst, const vec* v1, const vec* v2) { return scale_by_power(like_pair(dst, *v1, *v2), *v1, *v2, 1); }

vec* vec_axpy(vec* dst, double alpha, const vec* x, const vec* y) {
    dst = like_operands(dst, x, y);
    here.require(x->is_complex == y->is_complex, "x->is_complex == y->is_complex");
    if (x->is_complex && y->n == x->n) here.require(y->n == dst->n, "y->n == z->n");
    axpby(*dst, alpha, *x, 1.0, *y);
    return dst;
}
VELDRIS_ALIAS(vec_axpy_cpx, vec_axpy)

vec* vec_axpby(vec* dst, double alpha, const vec* x, double beta, const vec* y) {
    dst = like_operands(dst, x, y);
    axpby(*dst, alpha, *x, beta, *y);
    return dst;
}

vec* vec_axpby_cpx(vec* dst, double alpha_re, double alpha_im, const vec* x, double beta, const vec* y) {
    dst = like_operands(dst, x, y);
    axpby(*dst, Complex(alpha_re, alpha_im), *x, Complex(beta), *y);
    return dst;
}

vec* vec_copy_permute(vec* dst, const vec* src, const perm* p) {
    dst = like_source(dst, src);
    scatter(*dst, *src, *p);
    return dst;
}

vec* vec_copy_permute_inverse(vec* dst, const vec* src, const perm* p) {
    dst = like_source(dst, src);
    gather(*dst, *src, *p);
    return dst;
}

void vec_permute(vec* v, const perm* p) {
    here.require(v->n == p->n, "v->n == perm->n");
    scatter(*v, *v, *p);
}

void vec_permute_inverse(vec* v, const perm* p) {
    here.require(v->n == p->n, "v->n == perm->n");
    gather(*v, *v, *p);
}

vec* vec_copy_block_permute(vec* dst, const vec* src, const perm* p, uint32_t bs) {
    return copy_blocks(dst, src, *p, bs, Direction::scatter);
}

vec* vec_copy_block_permute_inverse(vec* dst, const vec* src, const perm* p, uint32_t bs) {
    return copy_blocks(dst, src, *p, bs, Direction::gather);
}

void vec_print(const vec* v) { print(*v); }

void vec_print_named(const vec* v, const char* name) {
    std::printf("%s: ", name);
    print(*v);
}

void vec_print_full(const vec* v) {
    print_framed(*v, [](std::span<double> x) {
        log_statistics("All components in vector");
        for (size_t i = 0; i < x.size(); ++i) log_statistics(" %zu-index: %e ", i, x[i]);
    });
}

void zeph_cpx_sqrt(double* root, const double* z) {
    const Complex result = std::sqrt(Complex(z[0], z[1] + 0.0));  // the sum makes -0 into +0: the root of -4 is 2i
    root[0] = result.real();
    root[1] = result.imag();
}
