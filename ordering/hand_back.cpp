#include "ordering/hand_back.hpp"

#include <algorithm>

namespace veldris {

void hand_back(std::span<const int> order, int base, int* perm, int* iperm) {
    for (int k = 0; int v : order) {
        perm[k] = v + base;
        iperm[v] = k++ + base;
    }
}

int hand_back(std::span<const Range> domains, int base, size_t room, int* ranges) {
    std::fill_n(ranges, 2 * room, -1);
    const size_t count = std::min(room, domains.size());
    for (const Range& domain : domains.first(count)) {
        *ranges++ = domain.begin + base;
        *ranges++ = domain.end - 1 + base;
    }
    return int(count);
}

}  // namespace veldris
