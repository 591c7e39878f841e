/*
 * Gives each layer a part of the parent's progress. Once SetSteps has set a count, one child
 * covers the whole and Advance moves it on.
 */
#include "toolpathstrategies/multiblade/layers/krmultilayerrotconfspacecreator.h"

namespace RotConfSpace {

void krMultiLayerRotConfSpaceCreator::SetSteps(uint64_t count) {
  stepCount_ = count;
  if (count != 0) MakeChild(count, 1);
}

krMultiLayerRotConfSpaceCreator::Executant krMultiLayerRotConfSpaceCreator::GetCreateProgress() {
  const std::lock_guard guard(lock_);
  if (stepCount_ == 0) {
    // From 0 to 1 with 4 layers expected, the parts end at 0.25, then 0.4375: more layers than
    // expected shrink them but don't pass the end.
    const double end = done_ + (end_ - done_) / static_cast<double>(expectedLayers_);
    MakeChild(1, end);
    done_ = end;
  }
  return child_;
}

void krMultiLayerRotConfSpaceCreator::Advance() {
  if (stepCount_ != 0) child_->Step();
}

void krMultiLayerRotConfSpaceCreator::MakeChild(uint64_t steps, double end) {
  child_ = parent_->CreateChild(L"krMultiLayerRotConfSpaceCreator::Create", steps, done_, end);
}

}  // namespace RotConfSpace
