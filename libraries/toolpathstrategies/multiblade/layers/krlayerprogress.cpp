/*
 * Splits the job's progress among the layers: with a known count they share one child that Advance
 * steps, otherwise GetCreateProgress makes a new one per call.
 */
#include "toolpathstrategies/multiblade/layers/krlayerprogress.h"

namespace RotConfSpace {

void krLayerProgress::SetSteps(uint64_t count) {
  stepCount_ = count;
  if (count != 0) MakeChild(count, 1);
}

krLayerProgress::Executant krLayerProgress::GetCreateProgress() {
  const std::lock_guard guard(lock_);
  if (stepCount_ == 0) {
    // With 30 layers expected, the first ends at 0.2 + 0.5 / 30, about 0.217. Later shares shrink,
    // so end_ isn't passed.
    const double end = done_ + (end_ - done_) / static_cast<double>(expectedLayers_);
    MakeChild(1, end);
    done_ = end;
  }
  return child_;
}

void krLayerProgress::Advance() {
  if (stepCount_ != 0) child_->Step();
}

void krLayerProgress::MakeChild(uint64_t steps, double end) {
  child_ = parent_->CreateChild(L"krMultiLayerRotConfSpaceCreator::Create", steps, done_, end);
}

}  // namespace RotConfSpace
