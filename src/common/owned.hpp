// Memory of the plain C records. Callers free and reallocate it themselves, so it comes from malloc and no Ledger
// counts it. None of these functions returns null: a failure is stop(Ending::memory).
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "common/stop.hpp"

namespace veldris {

using Index = uint32_t;  // a row, a column or a position in a record's arrays

void* checked_malloc(size_t count, size_t size);
void* checked_calloc(size_t count, size_t size);
void* checked_realloc(void* memory, size_t count, size_t size);

// A count that has to fit a record's 32-bit field. No record can hold more, which is a lack of memory to the caller.
Index checked_count(uint64_t count);

template <class T>
T* new_array(size_t count) {
    return static_cast<T*>(checked_malloc(count, sizeof(T)));
}
template <class T>
T* new_zeros(size_t count) {
    return static_cast<T*>(checked_calloc(count, sizeof(T)));
}
template <class T>
T* new_copy(const T* values, size_t count) {
    T* copy = new_array<T>(count);
    std::copy_n(values, count, copy);
    return copy;
}
template <class T>
void resize_array(T*& array, size_t count) {
    array = static_cast<T*>(checked_realloc(array, count, sizeof(T)));
}

// Frees a record (not null) with the arrays it owns, some of which may be missing. Specialised beside each record.
template <class Record>
void destroy(Record* record) noexcept;

struct Destroy {
    template <class Record>
    void operator()(Record* record) const noexcept {
        destroy(record);
    }
};

// release() in an exported function is the only place where a record changes hands.
template <class Record>
using Owned = std::unique_ptr<Record, Destroy>;

// All fields zero.
template <class Record>
Owned<Record> new_record() {
    return Owned<Record>(new_zeros<Record>(1));
}

// Frees a caller's record; null is ignored.
template <class Record>
void discard(Record* record) {
    if (record) destroy(record);
}

template <class T>
struct Checked {
    using value_type = T;
    Checked() = default;
    template <class U>
    Checked(const Checked<U>&) {}
    T* allocate(size_t count) { return new_array<T>(count); }
    void deallocate(T* memory, size_t) noexcept { std::free(memory); }
    friend bool operator==(Checked, Checked) { return true; }
};

// A work array that fails like the records do.
template <class T>
using Scratch = std::vector<T, Checked<T>>;

}  // namespace veldris
