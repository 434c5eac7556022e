// The sweeps for factors in single precision.
#include "solve/substitution.hpp"

template veldris::Sweeper veldris::sweeper_for<float>(int);
