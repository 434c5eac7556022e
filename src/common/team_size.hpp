// How many of the threads that a region asks for it gets. Results have the same bits for any team, so this is free to
// follow the machine. Each calling thread learns by itself; the host's OpenMP settings are left alone.
//
// Crowding. A region waits for its slowest member, and one that shares its core with another program is away for
// milliseconds. A team that keeps losing time so is halved, and tries its size again after 50 ms to 2 s.
//
// First teams. Many processes solve one small system and end. So a thread works alone until its regions have taken as
// long as it takes to start a team, or one expects to, and the first team takes only cores that are idle.
//
// Limits. The OpenMP runtime ends the process if it cannot start a thread. So a team grows only by as many threads as
// could be started on trial just before.
#pragma once

namespace veldris {

// While it lives, the work of this thread's regions is taken to last so long on one thread. That may be worth a first
// team. It also may be so much that a few time slices do not matter: the regions then disregard crowding, since a
// halved team would be kept to the end.
class ExpectedWork {
public:
    explicit ExpectedWork(double seconds);
    ~ExpectedWork();
    ExpectedWork(const ExpectedWork&) = delete;
    ExpectedWork& operator=(const ExpectedWork&) = delete;

private:
    double outer_;
};

// For threads.cpp. Times are those of omp_get_wtime.
namespace team_size {

inline constexpr double least_absence = 1e-3;  // waking a sleeping thread takes less, a time slice more

int grant(int wanted, double now);
// After a region: for how long it lacked a member.
void learn(int threads, double start, double end, double lost);
void forget_threads();  // the runtime has ended them

}  // namespace team_size
}  // namespace veldris
