#include "solve/substitution.hpp"

template veldris::Sweeper veldris::sweeper_for<double>(int);
