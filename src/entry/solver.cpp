#include "entry/solver.hpp"

#include <veldris/services.h>

#include <algorithm>

#include "ZEPH/corelib/route/kept_preconditioner.hpp"

namespace veldris {
namespace {

// Overlapping solves all count in it.
std::atomic_ref<intptr_t> call_count(void** handle) {
    return std::atomic_ref(reinterpret_cast<intptr_t&>(handle[call_count_word]));
}

}  // namespace

Solver::Solver(int capacity) {
    Ledger::book_as(Allocation::factor_table);
    slots_.resize(capacity);
    factor_table_.resize(capacity);
    numerical_kilobytes_ = Array<std::atomic<int64_t>>(capacity);
    reset_record();
}

void Solver::reset_record() {
    record() = {};
    max_fac_store = capacity();
    directory.fill(absent);
    // Constants that programs which read the record expect there.
    int_max = INT_MAX;
    out_unit = 6;
    flag16 = 1;
    init23 = 2;
    init24 = 1;
    cgs_blowup = 10000;
    tl_parts = 1;
    timing.entries_10_11[0] = 10;
    timing.entries_10_11[1] = 1;
    timing.entry_13 = 1e-30;
}

Solver::~Solver() = default;

Solver* Solver::held_by(void** handle) {
    if (!handle || call_count(handle).load(std::memory_order_relaxed) == 0) return nullptr;
    return static_cast<Solver*>(static_cast<ControlRecord*>(handle[record_word]));
}

Solver* Solver::of(void** handle) {
    Solver* solver = held_by(handle);
    return solver && solver->capacity() > 0 ? solver : nullptr;
}

Solver& Solver::set_up(void** handle, int max_fac_store) { return install(handle, std::max(max_fac_store, 1)); }

zeph::KeptPreconditioner* Solver::preconditioner_of(void** handle) {
    const Solver* solver = held_by(handle);
    return solver ? solver->preconditioner_.get() : nullptr;
}

zeph::KeptPreconditioner& Solver::add_preconditioner(void** handle) {
    Solver& solver = held_by(handle) ? *held_by(handle) : install(handle, 0);
    solver.preconditioner_ = std::make_unique<zeph::KeptPreconditioner>();
    return *solver.preconditioner_;
}

Solver& Solver::install(void** handle, int capacity) {
    Ledger::book_as(Allocation::control_record);
    Solver* solver = new Solver(capacity);
    if (Solver* earlier = held_by(handle)) {
        solver->preconditioner_ = std::move(earlier->preconditioner_);
        delete earlier;
    }
    std::fill(handle, handle + last_used_word + 1, nullptr);
    handle[record_word] = static_cast<ControlRecord*>(solver);
    handle[factor_table_word] = solver->factor_table_.data();
    count_call(handle);
    return *solver;
}

void Solver::release(void** handle) {
    const Solver* solver = held_by(handle);
    if (!solver) return;
    delete solver;
    std::fill(handle, handle + last_used_word + 1, nullptr);
}

void Solver::count_call(void** handle) { call_count(handle).fetch_add(1, std::memory_order_relaxed); }

void Solver::update_factor_table(int matrix_number) {
    const Slot& source = slot(matrix_number);
    FactorRecord& entry = factor_table_[matrix_number - 1] = {};
    entry.values = reinterpret_cast<intptr_t>(source.factor.values.as<void>());
    if (!source.valid()) return;
    entry.valid_values = entry.values;
    entry.width = is_real(source.type) ? 1 : 2;
    entry.length = source.factor.in_files() ? 0 : (lnz_len + unz_len) * entry.width;
}

void Solver::release_factor(int matrix_number) {
    slot(matrix_number) = {};
    update_factor_table(matrix_number);
}

void Solver::adopt(void** handle, std::shared_ptr<const Structure> structure) {
    show_matching(structure->analysis);
    structure_ = std::move(structure);
    update_handle(handle);
}

void Solver::update_handle(void** handle) {
    handle[structure_word] = const_cast<Structure*>(structure_.get());
    handle[matching_word] = shown_matching_.data();
    handle[scaling_word] = shown_scaling_.data();
}

void Solver::show_matching(const Analysis& analysis) {
    if (!is_unsymmetric(analysis.type) && analysis.symmetric_matching.empty() && analysis.scaling.empty()) return;
    Ledger::book_as(Allocation::matching);
    const Array<int>& indices = stores_triangle(analysis.type) ? analysis.perm : analysis.matched_row;
    shown_matching_.resize(analysis.n);
    for (int k = 0; k < analysis.n; ++k) shown_matching_[k] = (indices.empty() ? k : indices[k]) + 1;
    shown_scaling_.resize(2 * size_t(analysis.n), 1.);
    show_scaling(analysis.scaling);
}

void Solver::show_scaling(const Scaling& scaling) {
    std::ranges::copy(scaling.row, std::ranges::copy(scaling.column, shown_scaling_.begin()).out);
}

void Solver::share_analysis_of(void** source_handle, void** handle) {
    const Solver& source = *of(source_handle);
    call_count(handle).store(call_count(source_handle).load(std::memory_order_relaxed), std::memory_order_relaxed);
    const std::lock_guard lock(source.record_lock);
    record() = source.record();
    max_fac_store = capacity();
    settings = source.settings;
    adopt(handle, source.structure_);
}

void Solver::release_analysis(void** handle) {
    const Ledger of_earlier_calls;
    for (int number = 1; number <= capacity(); ++number) release_factor(number);
    workspace = {};
    spare_work_ = {};
    for (auto& count : numerical_kilobytes_) count = 0;
    structure_ = nullptr;
    shown_matching_ = Array<int>();
    shown_scaling_ = Array<double>();
    update_handle(handle);
    reset_record();
    call_count(handle).store(1, std::memory_order_relaxed);
}

int64_t Solver::numerical_kilobytes(int matrix_number) const {
    const Factor& factor = slot(matrix_number).factor;
    const int64_t kept = numerical_kilobytes_[matrix_number - 1];
    return factor.in_files() ? kept + kilobytes(stretches_bytes(structure_->analysis, factor.kind)) : kept;
}

const Analysis* analysis_of(void* handle) {
    const Solver* solver = Solver::of(static_cast<void**>(handle));
    return solver && solver->structure() ? &solver->structure()->analysis : nullptr;
}

bool size_is_credible(const Call& call) {
    if (call.n < 1) return false;
    const Analysis* analysis = first_digit(call.phase) == analysis_digit ? nullptr : analysis_of(call.handle);
    return !analysis || analysis->n == call.n;
}

}  // namespace veldris

using namespace veldris;

void clean_fact_fc_(void* record, const int64_t* marker) {
    *static_cast<FactorRecord*>(record) = {.valid_values = *marker};
}
