// The older progress callback, and how it and the progress executants stand in for each other.
#pragma once

#include "misc/krupdatehandlermanager.h"

namespace interact {

class KR_EXPORT krUpdateHandlerBase {
 public:
  virtual ~krUpdateHandlerBase();
  // The fraction done, 0 to 1.
  virtual void SetProgress(double fraction) = 0;
  virtual bool IsCancelled() = 0;  // true ends the operation with krmiscException 6000
};

// Ignores all reports and never cancels.
class KR_EXPORT krUpdateHandlerEmpty : public krUpdateHandlerBase {
 public:
  void SetProgress(double fraction) override;
  bool IsCancelled() override;
};

// Lets code that reports to an old-style callback report to an executant.
class KR_EXPORT ForwardToExecutant : public krUpdateHandlerBase {
 public:
  explicit ForwardToExecutant(misc::krAutoPointer<krUpdateHandlerExecutant> executant);
  void SetProgress(double fraction) override;
  bool IsCancelled() override;

 private:
  misc::krAutoPointer<krUpdateHandlerExecutant> executant_;
};

// Lets code that reports to executants report to an old-style callback. It must outlive the children of its
// executant.
class KR_EXPORT ForwardToBase {
 public:
  explicit ForwardToBase(misc::krAutoPointer<krUpdateHandlerBase> callback);
  const misc::krAutoPointer<krUpdateHandlerExecutant>& GetExecutant() { return manager_.GetRootExecutant(); }

 private:
  krUpdateHandlerManager manager_;
};

}  // namespace interact
