// What a caller learns of a failure: the error code, and at a message level other than 0 the cause on standard error.
#pragma once

#include <optional>

#include "common/failure.hpp"
#include "entry/call.hpp"
#include "entry/complaint.hpp"

namespace veldris {

struct Fault {
    Failure failure;
    Complaint complaint{};  // of an input error
    std::optional<FileFailure> file{};
    int64_t bytes = 0;      // of the allocation that failed; 0 if it is not known
    int64_t kilobytes = 0;  // that the call would have held with it
};

inline Fault fault_of(const Complaint& complaint) {
    return {.failure{Error::input, complaint.code}, .complaint = complaint};
}

void explain_file_failure(const FileFailure& file);

// Returns the caller's error code.
int report_fault(const Call& call, const Fault& fault);
inline int report_complaint(const Call& call, const Complaint& complaint) {
    return report_fault(call, fault_of(complaint));
}

}  // namespace veldris
