// The threads that help a parallel loop.
#pragma once

#include <functional>

namespace misc {

// Calls the work on the calling thread, and at the same time on up to so many other threads as are idle by
// then. Returns when all that began have ended; threads that come too late are not waited for. So a busy
// machine costs a short loop nothing, where a team with a barrier waits for the last one to be scheduled.
// The work must not throw.
void RunWithHelpers(int helpers, const std::function<void()>& work);

}  // namespace misc
