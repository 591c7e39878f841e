/*
 * Makes the progress for the creation as soon as its number of steps is known; while that is zero,
 * each request for it makes a new child with a single step.
 */
#include "toolpathstrategies/multiblade/krmultilayerrotconfspacecreator.h"

namespace RotConfSpace {

void krMultiLayerRotConfSpaceCreator::SetSteps(uint64_t count) {
  stepCount_ = count;
  if (count != 0) MakeChild(count);
}

const krMultiLayerRotConfSpaceCreator::Executant& krMultiLayerRotConfSpaceCreator::GetCreateProgress() {
  if (stepCount_ == 0) MakeChild(1);
  return child_;
}

void krMultiLayerRotConfSpaceCreator::Advance() {
  // Without a count there may be no child yet.
  if (stepCount_ != 0) child_->Step();
}

void krMultiLayerRotConfSpaceCreator::MakeChild(uint64_t steps) {
  child_ = parent_->CreateChild(L"krMultiLayerRotConfSpaceCreator::Create", steps, 0, 1);
}

}  // namespace RotConfSpace
