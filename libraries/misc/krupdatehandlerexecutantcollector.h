// Progress of tasks that run at the same time and share one executant.
#pragma once

#include <vector>

#include "misc/krupdatehandlerexecutant.h"

namespace interact {

// Gives each task an indicator, an executant of its own, and reports the average of their fractions to the
// parent. The collector must outlive its indicators.
class KR_EXPORT krUpdateHandlerExecutantCollector {
 public:
  // An empty parent raises.
  krUpdateHandlerExecutantCollector(int32_t tasks, misc::krAutoPointer<krUpdateHandlerExecutant> parent);

  // The executant of the next task; raises when all tasks have theirs.
  misc::krAutoPointer<krUpdateHandlerExecutant> CreateIndicator();

 private:
  class krUpdateHandlerExecutantIndicator;

  void Update();
  void ReportFromIndicator(size_t index, const krProgressOperation& operation, const krProgressValues& values,
                           const misc::krstring& name);
  void SetFraction(size_t index, double fraction);
  void Store(size_t index, double fraction);
  // The average of the fractions; the parent's step follows it.
  double Advance();

  misc::krAutoPointer<krUpdateHandlerExecutant> parent_;
  const size_t tasks_;
  size_t created_ = 0;
  // A binary tree: entry 1 holds the sum of all fractions, entry i that of 2i and 2i + 1, and the second half
  // the fractions themselves.
  std::vector<double> sums_;
  misc::krCriticalSection lock_;
};

}  // namespace interact
