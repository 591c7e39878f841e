/*
 * Merges the fractions of parallel tasks into one average and reports it through the parent
 * executant. An indicator sends its fraction here with the index of its task; the collector stores
 * it, moves the parent's step and then calls the parent. One lock covers all of this, so the
 * parent gets the averages in the order in which they were formed.
 */
#include "misc/krupdatehandlerexecutantcollector.h"

#include <algorithm>
#include <bit>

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
    // Children of an indicator have it as their parent, so their reports arrive here already
    // mapped to the task's scale.
    collector_.ReportFromIndicator(index_, operation, values, name);
  }
  void SetFraction(double fraction) override { collector_.SetFraction(index_, fraction); }

 private:
  krUpdateHandlerExecutantCollector& collector_;
  const size_t index_;
};

krUpdateHandlerExecutantCollector::krUpdateHandlerExecutantCollector(
    int32_t tasks, misc::krAutoPointer<krUpdateHandlerExecutant> parent)
    : parent_(std::move(parent)), tasks_(std::max(0, tasks)), sums_(2 * std::bit_ceil(tasks_)) {
  if (!parent_.IsSet())
    throw misc::krException(
        0, L"Trying to update progress with null update handler in  krUpdateHandlerExecutantCollector");
  // Reports the start, so the constructor can already throw the abort.
  Update();
}

misc::krAutoPointer<krUpdateHandlerExecutant> krUpdateHandlerExecutantCollector::CreateIndicator() {
  const misc::krCriticalSectionGuard guard(lock_);
  if (created_ == tasks_) throw krmiscException(10011);
  return misc::MakeAutoPointer<krUpdateHandlerExecutantIndicator>(*parent_, *this, created_++);
}

void krUpdateHandlerExecutantCollector::Store(size_t index, double fraction) {
  // With 4 tasks, index 2 writes entry 6, then renews entries 3 and 1. Sums are formed afresh from
  // their halves, so rounding errors don't pile up over many reports.
  size_t i = sums_.size() / 2 + index;
  sums_[i] = fraction;
  while (i /= 2) sums_[i] = sums_[2 * i] + sums_[2 * i + 1];
}

double krUpdateHandlerExecutantCollector::Advance() {
  const double average = tasks_ == 0 ? 0.0 : sums_[1] / static_cast<double>(tasks_);
  // With 5 steps, average 0.5 gives step 3 and only 1.0 gives step 5. Without steps this is
  // skipped, as steps - 1 would wrap around.
  if (const uint64_t steps = parent_->GetStepCount())
    parent_->SetStep(1 + static_cast<uint64_t>((steps - 1) * average));
  return average;
}

void krUpdateHandlerExecutantCollector::Update() {
  parent_->SetFraction(Advance());
}

void krUpdateHandlerExecutantCollector::SetFraction(size_t index, double fraction) {
  const misc::krCriticalSectionGuard guard(lock_);
  Store(index, fraction);
  Update();
}

void krUpdateHandlerExecutantCollector::ReportFromIndicator(size_t index,
                                                            const krProgressOperation& operation,
                                                            const krProgressValues& values,
                                                            const misc::krstring& name) {
  const misc::krCriticalSectionGuard guard(lock_);
  Store(index, values.overallFraction);
  const double average = Advance();
  // The average replaces both fractions, while step and operation data remain those of the
  // reporting task.
  parent_->ReportProgress(operation, {values.currentStep, average, average}, name);
}

}  // namespace interact
