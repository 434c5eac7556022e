// The sweeps for complex factors.
#include "solve/sweep_task.hpp"

template veldris::Sweeper veldris::sweeper_for<veldris::Complex>(int);
