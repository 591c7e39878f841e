// The floating-point settings of a thread: which errors trap, how results are rounded, and whether
// denormal numbers are flushed to zero.
#pragma once

#include <cstdint>

#include "platform/os/krexport.h"

namespace misc {

// Remembers the calling thread's settings and puts them back at the end of the scope.
class KR_EXPORT krFloatingPointState {
 public:
  krFloatingPointState();
  // Remembers the calling thread's settings, then gives the thread those that the other object remembers.
  krFloatingPointState(const krFloatingPointState& other);
  krFloatingPointState& operator=(const krFloatingPointState&) = delete;
  ~krFloatingPointState();

 private:
  void Apply() const;

  int traps_;
  int rounding_;
  uint32_t denormals_;
};

// Clears the error flags and lets no error trap. Nothing here could turn a trap into an exception: it would
// end the host's process.
KR_EXPORT void ResetFloatingPoint();

}  // namespace misc
