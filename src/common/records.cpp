#include "common/records.hpp"

#include <cstdio>
#include <map>
#include <numeric>

#include "common/csr_algorithms.hpp"
#include "common/heap.hpp"

static_assert(sizeof(perm) == 16);

namespace veldris {
namespace {

template <class T>
void print_joined(const char* opening, std::span<T> values, const char* format, const char* between,
                  const char* closing) {
    std::fputs(opening, stdout);
    for (size_t i = 0; i < values.size(); ++i) {
        if (i > 0) std::fputs(between, stdout);
        std::printf(format, values[i]);
    }
    std::fputs(closing, stdout);
}

// A queue as common/heap.hpp sees it.
struct QueueHeap {
    struct Entry {
        double priority;
        Index item;
    };
    prioq& queue;

    size_t size() const { return queue.size; }
    Entry at(size_t position) const { return {queue.prio[queue.oind[position]], queue.oind[position]}; }
    void put(size_t position, Entry entry) {
        queue.oind[position] = entry.item;
        queue.invperm->p[entry.item] = int32_t(position);
    }
};

void sift_down(prioq& queue, Index position) {
    QueueHeap heap{queue};
    sink_in_heap(heap, position, heap.at(position));
}

}  // namespace

// Permutations

Owned<perm> wrap_perm(Index n, int32_t* entries) {
    Owned<perm> p = new_record<perm>();
    *p = {n, entries};
    return p;
}

Owned<perm> new_perm(Index n) {
    Owned<perm> p = wrap_perm(n, nullptr);
    p->p = new_array<int32_t>(n);
    return p;
}

template <>
void destroy(perm* p) noexcept {
    std::free(p->p);
    std::free(p);
}

Owned<perm> filled_perm(Index n, int32_t value) {
    Owned<perm> p = new_perm(n);
    std::ranges::fill(items(*p), value);
    return p;
}

Owned<perm> identity_perm(Index n) {
    Owned<perm> p = new_perm(n);
    set_identity(*p);
    return p;
}

Owned<perm> copy_perm(const perm& p) {
    Owned<perm> copy = new_perm(p.n);
    std::ranges::copy(items(p), copy->p);
    return copy;
}

Owned<perm> inverse_perm(const perm& p) {
    Owned<perm> inverse = filled_perm(p.n, -1);
    invert_perm(*inverse, p);
    return inverse;
}

void set_identity(perm& p) { std::iota(p.p, p.p + p.n, 0); }

bool is_identity(const perm& p) { return std::ranges::equal(items(p), std::views::iota(0, int32_t(p.n))); }

void invert_perm(perm& to, const perm& from) {
    if (to.p == from.p && from.n > 0) return invert_perm(to, *copy_perm(from));
    for (Index i = 0; i < from.n; ++i)
        if (Index(from.p[i]) < from.n) to.p[from.p[i]] = int32_t(i);
}

void compose(perm& first, const perm& then) {
    if (first.p == then.p && then.n > 0) return compose(first, *copy_perm(then));
    for (int32_t& entry : items(first)) entry = then.p[entry];
}

bool is_permutation(const perm& p, void (*complain)(const char*)) {
    const Owned<bitvec> seen = new_bits(p.n);
    Finding outside, repeated;
    for (Index i = 0; i < p.n; ++i) {
        const Index entry = p.p[i];
        if (entry >= p.n)
            outside.note(i);
        else if (bit(*seen, entry))
            repeated.note(i);
        else
            set_bit(*seen, entry);
    }
    const auto tell = [&](const Finding& found, const char* format) {
        if (!found) return;
        char text[120];
        std::snprintf(text, sizeof text, format, found.count, found.row, p.p[found.row]);
        complain(text);
    };
    tell(outside, "Permutation contains %d out-of-range elements (first:  %d -> %d)");
    tell(repeated, "Permutation contains %d multiple element pairs (first: %d -> %d)");
    if (outside || repeated) complain("Permutation is inconsistent!");
    return !outside && !repeated;
}

void print_perm(const perm& p) {
    constexpr size_t shown = 20;  // at each end
    if (p.n <= 2 * shown) return print_joined("[", items(p), "%d ", "", "]\n");
    print_joined("[", items(p).first(shown), "%d ", "", " ... ");
    print_joined("", items(p).last(shown), "%d ", "", "]\n");
}

// Cycles

Owned<permcycle> new_cycles(Index n) {
    Owned<permcycle> cycles = new_record<permcycle>();
    cycles->n = n;
    cycles->elems = new_zeros<Index>(n);
    cycles->cycle_start = new_zeros<Index>(size_t(n) + 1);
    return cycles;
}

template <>
void destroy(permcycle* cycles) noexcept {
    std::free(cycles->elems);
    std::free(cycles->cycle_start);
    std::free(cycles);
}

Owned<permcycle> copy_cycles(Index n, Index count, const Index* elements, const Index* starts) {
    Owned<permcycle> cycles = new_cycles(n);
    cycles->ncycles = count;
    std::copy_n(elements, n, cycles->elems);
    std::copy_n(starts, size_t(n) + 1, cycles->cycle_start);
    return cycles;
}

Owned<permcycle> cycles_of(const perm& p) {
    Owned<permcycle> cycles = new_cycles(p.n);
    const Owned<bitvec> seen = new_bits(p.n);
    for (Index first = 0, listed = 0; first < p.n; ++first) {
        if (bit(*seen, first)) continue;
        for (Index i = first; i < p.n && !bit(*seen, i); i = p.p[i]) {
            set_bit(*seen, i);
            cycles->elems[listed++] = i;
        }
        cycles->cycle_start[++cycles->ncycles] = listed;
    }
    return cycles;
}

Owned<perm> perm_of(const permcycle& cycles) {
    Owned<perm> p = identity_perm(cycles.n);
    for (Index c = 0; c < cycles.ncycles; ++c) {
        const auto members = cycle(cycles, c);
        for (size_t k = 0; k < members.size(); ++k) p->p[members[k]] = int32_t(members[(k + 1) % members.size()]);
    }
    return p;
}

Owned<permcycle> split_into_pairs(const permcycle& cycles) {
    Owned<permcycle> pairs = new_cycles(cycles.n);
    std::copy_n(cycles.elems, cycles.n, pairs->elems);
    for (Index c = 0; c < cycles.ncycles; ++c)
        for (Index at = cycles.cycle_start[c], end = cycles.cycle_start[c + 1]; at < end;) {
            at += (end - at) % 2 ? 1 : 2;
            pairs->cycle_start[++pairs->ncycles] = at;
        }
    return pairs;
}

void print_cycles(const permcycle& cycles) {
    for (Index c = 0; c < cycles.ncycles; ++c) print_joined("(", cycle(cycles, c), "%d", " ", ") ");
    std::putchar('\n');
}

std::string cycle_histogram(const permcycle& cycles) {
    std::map<size_t, Index> counts;
    for (Index c = 0; c < cycles.ncycles; ++c) ++counts[cycle(cycles, c).size()];
    std::string line = "Cycle lengths:  ";
    for (const auto& [length, count] : counts) {
        char piece[60];
        std::snprintf(piece, sizeof piece, "(len %zu: %u) ", length, count);
        line += piece;
    }
    return line;
}

// Bit vectors

Owned<bitvec> borrow_bits(Index size, uint32_t* words) {
    Owned<bitvec> bits = new_record<bitvec>();
    *bits = {size, size / word_bits + (size % word_bits != 0), 0, words};
    return bits;
}

Owned<bitvec> new_bits(Index size) {
    Owned<bitvec> bits = borrow_bits(size, nullptr);
    bits->words = new_zeros<uint32_t>(bits->nwords);
    bits->owns = 1;
    return bits;
}

template <>
void destroy(bitvec* bits) noexcept {
    if (bits->owns) std::free(bits->words);
    std::free(bits);
}

void clear_bits(bitvec& bits) { std::ranges::fill(words(bits), 0); }

void invert_bits(bitvec& bits) {
    for (uint32_t& word : words(bits)) word = ~word;
}

Owned<bitvec> permuted_bits(const bitvec& bits, const perm& p) {
    Owned<bitvec> moved = new_bits(bits.size);
    for (Index i = 0; i < bits.size; ++i)
        if (bit(bits, i)) set_bit(*moved, p.p[i]);
    return moved;
}

void print_bits(const bitvec& bits) {
    std::putchar('[');
    for (Index i = 0; i < bits.size; ++i) std::putchar(bit(bits, i) ? '1' : '0');
    std::puts("]");
}

// Heaps

Owned<prioq> new_queue(Index capacity) {
    Owned<prioq> queue = new_record<prioq>();
    queue->elems_prealloc = capacity;
    queue->owns = 1;
    queue->oind = new_array<Index>(capacity);
    queue->prio = new_zeros<double>(capacity);
    queue->invperm = filled_perm(capacity, -1).release();
    return queue;
}

template <>
void destroy(prioq* queue) noexcept {
    if (queue->owns) {
        std::free(queue->oind);
        std::free(queue->prio);
    }
    discard(queue->invperm);
    std::free(queue);
}

Owned<prioq> queue_of(const double* priorities, Index n) {
    Owned<prioq> queue = new_queue(n);
    std::copy_n(priorities, n, queue->prio);
    queue->size = n;
    QueueHeap heap{*queue};
    for (Index item = 0; item < n; ++item) heap.put(item, {priorities[item], item});
    order_heap(heap);
    return queue;
}

void sift_up(prioq& queue, Index position) {
    QueueHeap heap{queue};
    rise_in_heap(heap, position, heap.at(position));
}

void enqueue(prioq& queue, Index item, double priority) {
    queue.prio[item] = priority;
    queue.oind[queue.size] = item;
    sift_up(queue, queue.size++);
}

bool enqueue_or_raise(prioq& queue, Index item, double priority) {
    if (!is_queued(queue, item)) {
        enqueue(queue, item, priority);
        return true;
    }
    if (!(priority > queue.prio[item])) return false;
    queue.prio[item] = priority;
    sift_up(queue, queue.invperm->p[item]);
    return true;
}

void change_priority(prioq& queue, Index item, double step) {
    queue.prio[item] += step;
    if (is_queued(queue, item)) (step > 0 ? sift_up : sift_down)(queue, queue.invperm->p[item]);
}

Index dequeue(prioq& queue) {
    const Index top = queue.oind[0];
    queue.invperm->p[top] = -1;
    if (--queue.size > 0) {
        queue.oind[0] = queue.oind[queue.size];
        sift_down(queue, 0);
    }
    return top;
}

void clear_queue(prioq& queue) {
    while (queue.size > 0) queue.invperm->p[queue.oind[--queue.size]] = -1;
}

void print_queue(const prioq& queue) {
    print_joined("values:  (", std::span(queue.prio, queue.elems_prealloc), "%.1f", ", ", ")\n");
    print_joined("invperm: (", items(*queue.invperm), "%2d", ", ", ")\n");
    print_joined("org.ind: (", std::span(queue.oind, queue.size), "%2d", ", ", ")\n\n");
}

void heap_sort(std::span<double> values) {
    const Owned<prioq> queue = queue_of(values.data(), Index(values.size()));
    for (double& value : std::views::reverse(values)) value = queue->prio[dequeue(*queue)];
}

// Index lists

Owned<jdxlist> new_list(Index capacity) {
    Owned<jdxlist> list = new_record<jdxlist>();
    *list = {capacity, 0, new_array<int32_t>(capacity)};
    return list;
}

template <>
void destroy(jdxlist* list) noexcept {
    std::free(list->items);
    std::free(list);
}

bool remove_from_list(jdxlist& list, int32_t item) {
    int32_t *end = list.items + list.count, *found = std::find(list.items, end, item);
    if (found == end) return false;
    *found = list.items[--list.count];
    return true;
}

void print_list(const jdxlist* list) {
    print_joined("[> ", list ? items(*list) : std::span<int32_t>(), "%d", ", ", " >]\n");
}

}  // namespace veldris
