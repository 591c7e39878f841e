// The threads that help a parallel loop.
#pragma once

#include <cstdint>
#include <functional>

namespace misc {

// Calls the work on the calling thread, and at the same time on up to so many other threads as are idle by
// then. Returns when all that began have ended; threads that come too late are not waited for. So a busy
// machine costs a short loop nothing, where a team with a barrier waits for the last one to be scheduled.
// The work must not throw.
// Work may ask for helpers itself: those join that have nothing else to do.
void RunWithHelpers(int helpers, const std::function<void()>& work);

// Which of them calls, from 1 up to the most that were ever wanted at once. 0 on all other threads.
uint32_t GetHelperNumber();

}  // namespace misc
