// While one lives, parallel loops and OpenMP regions that its thread begins stay on that thread. Only a loop
// that shares its inner ones (krParallelForSettings) goes on doing so.
#pragma once

#include <omp.h>

namespace misc {

class krNoInnerLoops {
 public:
  krNoInnerLoops() : levels_(omp_get_max_active_levels()) { omp_set_max_active_levels(0); }
  krNoInnerLoops(const krNoInnerLoops&) = delete;
  ~krNoInnerLoops() { omp_set_max_active_levels(levels_); }

 private:
  int levels_;
};

}  // namespace misc
