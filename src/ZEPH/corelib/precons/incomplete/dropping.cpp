/*
 * Gives drop styles their names, turns a fill factor into a limit per row, and writes the log
 * lines and the fatal message that go with them.
 */
#include "ZEPH/corelib/precons/incomplete/dropping.hpp"

#include <cstdio>

#include "common/export.hpp"

extern "C" const char* const own_drop_style_names[3] = {"diag-based", "inverse-based", "infinity-norm-based"};
VELDRIS_ALIAS(zeph_drop_style_names, own_drop_style_names)

namespace veldris::zeph {

const char* drop_style_name(int style) {
    return style >= 0 && style < std::ssize(own_drop_style_names) ? own_drop_style_names[style] : "unknown";
}

void unknown_fill_strategy(int strategy) {
    char text[64];
    std::snprintf(text, sizeof text, "Max fill strategy %d unknown.", strategy);
    log_error("%s", text);
    stop(Ending::contract, text);
}

Index fill_limit(uint64_t entries, Index rows, double fill, Index n) {
    if (entries == 0 || rows == 0) return 0;
    // 1000 entries in 100 rows with fill 1.5 give 15. The cap comes before the cast, as a double
    // beyond the range of the integer has no defined conversion.
    const double limit = double(entries) * (fill > 0 ? fill : n) / rows;
    return Index(std::min<double>(limit, INT32_MAX));
}

void log_loss(const char* label, uint64_t lost, uint64_t kept) {
    log_statistics("%s%8d / %8d (%6.2f%%)", label, saturated(lost), saturated(lost + kept), percent(lost, lost + kept));
}

}  // namespace veldris::zeph
