#include "misc/krupdatehandlerexecutantcollector.h"

#include <algorithm>
#include <numeric>

#include "misc/krexception.h"

namespace interact {

// A copy of the parent executant, so that aborts and begun operations reach the host directly. Locks are
// taken from the collector to the parent to the tree.
class krUpdateHandlerExecutantCollector::krUpdateHandlerExecutantIndicator : public krUpdateHandlerExecutant {
 public:
  krUpdateHandlerExecutantIndicator(const krUpdateHandlerExecutant& parent,
                                    krUpdateHandlerExecutantCollector& collector, size_t index)
      : krUpdateHandlerExecutant(parent), collector_(collector), index_(index) {}

  // The collector sets the parent's step by the average.
  void Step() override {}
  void SetStep(uint64_t) override {}
  void ReportProgress(const krProgressOperation& operation, const krProgressValues& values,
                      const misc::krstring& name) override {
    collector_.ReportFromIndicator(index_, operation, values, name);
  }
  void SetFraction(double fraction) override { collector_.SetFraction(index_, fraction); }

 private:
  krUpdateHandlerExecutantCollector& collector_;
  const size_t index_;
};

krUpdateHandlerExecutantCollector::krUpdateHandlerExecutantCollector(
    int32_t tasks, misc::krAutoPointer<krUpdateHandlerExecutant> parent)
    : parent_(std::move(parent)), fractions_(std::max(0, tasks), 0.0) {
  if (!parent_.IsSet())
    throw misc::krException(
        0, L"Trying to update progress with null update handler in  krUpdateHandlerExecutantCollector");
  Update();
}

misc::krAutoPointer<krUpdateHandlerExecutant> krUpdateHandlerExecutantCollector::CreateIndicator() {
  const misc::krCriticalSectionGuard guard(lock_);
  if (created_ == fractions_.size()) throw krmiscException(10011);
  return misc::MakeAutoPointer<krUpdateHandlerExecutantIndicator>(*parent_, *this, created_++);
}

double krUpdateHandlerExecutantCollector::Advance() {
  const double sum = std::accumulate(fractions_.begin(), fractions_.end(), 0.0);
  const double average = fractions_.empty() ? 0.0 : sum / fractions_.size();
  if (const uint64_t steps = parent_->GetStepCount())
    parent_->SetStep(1 + static_cast<uint64_t>((steps - 1) * average));
  return average;
}

void krUpdateHandlerExecutantCollector::Update() {
  parent_->SetFraction(Advance());
}

void krUpdateHandlerExecutantCollector::SetFraction(size_t index, double fraction) {
  const misc::krCriticalSectionGuard guard(lock_);
  fractions_[index] = fraction;
  Update();
}

void krUpdateHandlerExecutantCollector::ReportFromIndicator(size_t index,
                                                            const krProgressOperation& operation,
                                                            const krProgressValues& values,
                                                            const misc::krstring& name) {
  const misc::krCriticalSectionGuard guard(lock_);
  fractions_[index] = values.overallFraction;
  const double average = Advance();
  parent_->ReportProgress(operation, {values.currentStep, average, average}, name);
}

}  // namespace interact
