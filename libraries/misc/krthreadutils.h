// What a thread needs before it calculates for another one.
#pragma once

#include "misc/krfloatingpointstate.h"

namespace misc {

// Gives the calling thread the floating-point settings of the thread that shares out the work, and puts its
// own back at the end of the scope.
class krParallelWorkerScope {
 public:
  explicit krParallelWorkerScope(const krFloatingPointState& caller) : floatingPoint_(caller) {}

 private:
  krFloatingPointState floatingPoint_;
};

inline krParallelWorkerScope PrepareParallelWorker(const krFloatingPointState& caller) {
  return krParallelWorkerScope(caller);
}

}  // namespace misc
