// The host's side of progress reports and cancellation.
#pragma once

#include <cstdint>

#include "platform/os/krexport.h"

namespace interact {

struct krOperationProgressInfo {
  uint32_t lowKey;  // the two keys name the operation
  uint64_t stepCount;
  uint64_t currentStep;
  uint32_t highKey;
  int32_t percent;  // within the operation
};

// Calculations call SetProgress, from one thread at a time, and IsAbortRequested, from several at once. They
// don't call the others.
class KR_EXPORT krUpdateHandlerInterface {
 public:
  virtual void UpdateOperation(const krOperationProgressInfo& info, bool flag) = 0;
  // The overall progress, 0 to 100.
  virtual void SetProgress(double percent) = 0;
  virtual void SetProgressValue(const double& percent) = 0;
  // True stops the calculation: it ends with krmiscException 6000.
  virtual bool IsAbortRequested() = 0;
  virtual void BeginOperation(uint32_t operationId);
  virtual void ReportValue(uint64_t value);
  virtual ~krUpdateHandlerInterface();
};

// Ignores all reports and never cancels.
class KR_EXPORT krUpdateHandlerGeneric : public krUpdateHandlerInterface {
 public:
  void UpdateOperation(const krOperationProgressInfo& info, bool flag) override;
  void SetProgress(double percent) override;
  void SetProgressValue(const double& percent) override;
  bool IsAbortRequested() override;
};

}  // namespace interact
