// Text files of a call's matrix and solution, for reproducing a problem outside the caller's program. Environment
// variables switch them on. A dump whose arrays or file are missing is left out; none changes the call's result.
#pragma once

#include "entry/call.hpp"

namespace veldris {

class Dumps {
public:
    Dumps();  // reads the environment

    // Before the input check.
    void write_matrix(const Call& call) const;
    // The first `order` rows and columns of a real matrix that has passed the check.
    void write_leading_block(const Call& call, int order) const;
    // Its first column.
    void write_solution(const Call& call) const;

private:
    bool wanted(const char* variable) const;

    bool any_ = false;  // of our variables is set
};

}  // namespace veldris
