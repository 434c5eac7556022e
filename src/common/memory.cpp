#include "common/memory.hpp"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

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

Ledger::Ledger() : outer_(open_ledger) { open_ledger = this; }

// After a failure the outer ledger is asked for the name.
Ledger::~Ledger() {
    open_ledger = outer_;
    if (outer_) outer_->name_ = name_;
}

void Ledger::book_as(Allocation name) {
    if (open_ledger) open_ledger->name_ = name;
}

void Ledger::book(int64_t change_in_kilobytes) {
    Ledger* ledger = open_ledger;
    if (!ledger) return;
    ledger->held_ += change_in_kilobytes;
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
