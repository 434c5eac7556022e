#include "common/memory.hpp"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

namespace veldris {
namespace {

constexpr size_t huge_page = 2 << 20;

thread_local Ledger* open_ledger = nullptr;

}  // namespace

// The first touch of fresh memory in small pages costs up to a third of a large factorization, and nine tenths of a
// transposition. The advice covers the block's first and last page too: a mapping that is cut in pieces cannot be
// moved as a whole, and realloc would have to copy it.
void ask_for_huge_pages(void* memory, size_t bytes) {
    if (bytes < huge_page) return;
    const uintptr_t address = reinterpret_cast<uintptr_t>(memory), before = address % sysconf(_SC_PAGESIZE);
    madvise(reinterpret_cast<void*>(address - before), before + bytes, MADV_HUGEPAGE);
}

// The GNU C library maps a large block on its own. Once it has freed one, it takes blocks up to that size from its
// heap, and keeps twice as much there when they are freed. So the second block below lies in the heap, and the advice
// outlasts it. Any other allocator just sees blocks come and go.
HugeHeap::HugeHeap(size_t bytes) {
    constexpr size_t largest_in_heap = 31 << 20;
    if (bytes < huge_page / 2) return;
    bytes = std::min(bytes + 4 * huge_page, largest_in_heap);
    // Later work of about the same size finds the pages that were freed, and would only be led away from them.
    thread_local size_t prepared = 0;
    if (bytes <= prepared) return;
    prepared = 2 * bytes;
    for (int round = 0; round < 2; ++round) {
        std::free(small_pages_);
        if (!(small_pages_ = std::malloc(bytes))) return;
        ask_for_huge_pages(small_pages_, bytes);
    }
    const size_t before_border = huge_page - reinterpret_cast<uintptr_t>(small_pages_) % huge_page;
    if (void* const shortened = std::realloc(small_pages_, before_border)) small_pages_ = shortened;
}

HugeHeap::~HugeHeap() { std::free(small_pages_); }

Ledger::Ledger() : outer_(open_ledger) { open_ledger = this; }

Ledger::~Ledger() { open_ledger = outer_; }

void Ledger::book_as(Allocation name) {
    if (open_ledger) open_ledger->name_ = name;
}

void Ledger::book(int64_t change_in_kilobytes) {
    Ledger* ledger = open_ledger;
    if (!ledger) return;
    // Memory from before the ledger was opened may be freed too; it was never booked.
    ledger->held_ = std::max<int64_t>(0, ledger->held_ + change_in_kilobytes);
    ledger->peak_ = std::max(ledger->peak_, ledger->held_);
}

void Ledger::book_passing(size_t bytes) {
    book(kilobytes(bytes));
    book(-kilobytes(bytes));
}

void* allocate_bytes(size_t bytes) {
    void* memory = ::operator new(bytes, std::nothrow);
    if (!memory) throw OutOfMemory(bytes);
    ask_for_huge_pages(memory, bytes);
    Ledger::book(kilobytes(bytes));
    return memory;
}

void free_bytes(void* memory, size_t bytes) noexcept {
    Ledger::book(-kilobytes(bytes));
    ::operator delete(memory);
}

Buffer::Buffer(size_t bytes) : memory_(allocate_bytes(bytes + line), Free{bytes + line}) {}

}  // namespace veldris
