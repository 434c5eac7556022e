// The sweeps for complex factors.
#include "solve/substitution.hpp"

template veldris::Sweeper veldris::sweeper_for<veldris::Complex>(int);
