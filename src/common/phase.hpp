// `phase` of the main entry, taken apart.
#pragma once

#include <veldris/constants.h>

namespace veldris {

// Its digits. A phase without steps still has them: 14 gives up the earlier analysis, and 43 solves a diagonal matrix.
inline constexpr int analysis_digit = 1, factorization_digit = 2, solve_digit = 3;
constexpr int first_digit(int phase) { return phase / 10; }
constexpr int last_digit(int phase) { return phase % 10; }

// What it asks for; a solve may have to factorize all the same.
struct PhaseSteps {
    bool analyses, factorizes, solves;

    explicit constexpr PhaseSteps(int phase)
        : analyses(phase >= VELDRIS_ANALYSE && phase <= VELDRIS_ANALYSE_FACTORIZE_SOLVE),
          factorizes((analyses && phase != VELDRIS_ANALYSE) || phase == VELDRIS_FACTORIZE ||
                     phase == VELDRIS_FACTORIZE_SOLVE),
          solves((factorizes && last_digit(phase) == solve_digit) || phase == VELDRIS_SOLVE) {}
    constexpr bool any() const { return analyses || factorizes || solves; }
};

}  // namespace veldris
