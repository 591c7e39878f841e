#include "misc/krupdatehandlerbase.h"

#include "misc/krexception.h"
#include "misc/kruserbreak.h"

namespace interact {

namespace {

// Whether the action ends with a user break; its other exceptions pass.
template <class Action>
bool EndsWithUserBreak(Action action) {
  try {
    action();
    return false;
  } catch (const krmiscException& exception) {
    if (exception.GetErrorCode() == kUserBreak) return true;
    throw;
  }
}

class ForwardToBaseImpl : public krUpdateHandlerInterface {
 public:
  explicit ForwardToBaseImpl(misc::krAutoPointer<krUpdateHandlerBase> callback)
      : callback_(std::move(callback)) {}

  void UpdateOperation(const krOperationProgressInfo& info, bool) override { SetProgress(info.percent); }
  void SetProgress(double percent) override {
    if (callback_->IsCancelled()) throw krmiscException(kUserBreak);
    callback_->SetProgress(percent / 100);
  }
  void SetProgressValue(const double& percent) override { SetProgress(percent); }
  bool IsAbortRequested() override {
    bool isCancelled = false;
    return EndsWithUserBreak([&] { isCancelled = callback_->IsCancelled(); }) || isCancelled;
  }

 private:
  misc::krAutoPointer<krUpdateHandlerBase> callback_;
};

}  // namespace

krUpdateHandlerBase::~krUpdateHandlerBase() = default;

void krUpdateHandlerEmpty::SetProgress(double) {}
bool krUpdateHandlerEmpty::IsCancelled() {
  return false;
}

ForwardToExecutant::ForwardToExecutant(misc::krAutoPointer<krUpdateHandlerExecutant> executant)
    : executant_(std::move(executant)) {}

void ForwardToExecutant::SetProgress(double fraction) {
  executant_->SetFraction(fraction);
}

bool ForwardToExecutant::IsCancelled() {
  return EndsWithUserBreak([&] { executant_->CheckAbort(); });
}

ForwardToBase::ForwardToBase(misc::krAutoPointer<krUpdateHandlerBase> callback)
    : manager_(misc::MakeAutoPointer<krUpdateHandlerOperationTree>(
          misc::MakeAutoPointer<ForwardToBaseImpl>(std::move(callback)))) {}

}  // namespace interact
