// The sweeps for factors in single precision.
#include "solve/sweep_task.hpp"

template veldris::Sweeper veldris::sweeper_for<float>(int);
