// The sweeps for real factors. Each kind has a source of its own, since they take long to compile.
#include "solve/sweep_task.hpp"

template veldris::Sweeper veldris::sweeper_for<double>(int);
