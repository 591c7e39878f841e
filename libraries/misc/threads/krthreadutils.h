// The priority of threads, as levels: 0 idle, 1 lowest, 2 below normal, 3 normal, 4 above normal, 5 highest,
// 6 time critical, 7 background processing (behind interactive work), 8 leave background processing.
#pragma once

#include <cstdint>

#include "platform/os/krexport.h"

namespace misc {

// All operations act on the calling thread. A thread that has lowered its priority can't raise it again
// without privilege, so this is for threads that belong to the library.
class KR_EXPORT krThreadUtils {
 public:
  static int32_t GetThreadPriority();
  static void SetThreadPriority(int32_t level);
  // False instead of an exception.
  static bool TrySetThreadPriority(int32_t level);

  // The configured level of the threads that calculate, 2 by default; read once.
  static int32_t GetCalculationThreadsPriority();
};

}  // namespace misc
